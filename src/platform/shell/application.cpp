#include "platform/shell/application.h"

#include <signal.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <utility>

#include "foundation/host_name.h"
#include "foundation/late_library.h"
#include "foundation/platform_path.h"
#include "net/io/socket_base.h"
#include "platform/host/closing.h"
#include "platform/host/dialog.h"
#include "platform/host/print.h"
#include "platform/host/system.h"
#include "platform/shell/menus/menus.h"
#include "platform/shell/movie_file.h"
#include "platform/shell/projector.h"
#include "platform/shell/standalone_player.h"
#include "platform/shell/text_encodings.h"
#include "player/calls/storage.h"
#include "player/core/messages.h"
#include "player/core/rendering.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"
#include "vm1/object/ork1_object.h"

namespace {

// Seconds, for scripts that run while the program ends.
constexpr unsigned kPatience = 2, kPatienceForPaper = 60;
// Milliseconds that a program without a movie tells why. A job may have sent the output to a file, and nobody
// looks at its screen.
constexpr double kLongestNotice = 60000;

std::atomic<bool> endSignal = false;
const int endSignalEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);  // wakes the loop

// A terminal or a pipe has somebody who reads what the player writes. Desktops send it to a log or nowhere.
bool isOutputRead() {
    struct stat output;
    sockaddr_un reader;
    socklen_t size = sizeof reader;
    return isatty(STDERR_FILENO) || (fstat(STDERR_FILENO, &output) == 0 && S_ISFIFO(output.st_mode)) ||
           (getpeername(STDERR_FILENO, reinterpret_cast<sockaddr*>(&reader), &size) == 0 &&
            size == sizeof reader.sun_family);  // a pair of sockets; that of a log has a name
}

// Ends the program like its Quit command, so that what movies have stored is saved. The alarm ends it when a
// script does not come back, and sooner when the signal does.
void onEndSignal(int) {
    const bool isFirst = !endSignal.exchange(true);
    alarm(isFirst && host::CloseWaits::isAnyAlive() ? kPatienceForPaper : kPatience);
    const int error = errno;
    eventfd_write(endSignalEvent, 1);
    errno = error;
}

}  // namespace

Application::Application() {
    installTextEncodings();
    globals.init(files);
    globals.language = host::language();
}

Application::~Application() {
    host::whenDisplayIsLost(nullptr, nullptr);
    players_.clear();
    closed_.clear();
    for (host::Timer* timer : {timer_, problemTimer_, noticeTimer_}) host::stopTimer(timer);
    for (host::Watch* watch : {signalWatch_, connectionWatch_}) host::stopWatch(watch);
    globals.release();
    host::finishPrinting();  // without windows that no longer answer
}

int Application::run(const std::vector<std::string>& movies) {
    for (int signal : {SIGTERM, SIGINT}) ::signal(signal, onEndSignal);
    if (::signal(SIGHUP, SIG_IGN) != SIG_IGN) ::signal(SIGHUP, onEndSignal);  // else nohup has started it
    host::whenDisplayIsLost([](void* application) { static_cast<Application*>(application)->saveStored(); },
                            this);
    signalWatch_ = host::startWatch(
        {endSignalEvent}, [](void* application) { static_cast<Application*>(application)->checkSignal(); },
        this);
    const std::optional<ProjectorMovie> own = findOwnMovie();
    ownMovie_ = own.has_value();
    installMenuBar();
    if (!ownMovie_) {
        globals.getOptionFlags().set(1);
        globals.getOptionFlags().lock();
        for (const std::string& movie : movies) {
            std::string problem;
            if (!open(movie.c_str(), &problem)) reportProblem(movie, problem);
        }
    } else if (!globals.configProblem.empty()) {
        reportProblem(programPath(), globals.configProblem);
    } else if (!openProjector(programPath(), *own)) {
        reportProblem(programPath(), "Its movie is damaged.");
    }
    if (quitting_) return 0;  // while a first script has waited for the user
    if (!ownMovie_ && movies.empty()) {
        StandalonePlayer& player = addPlayer();
        player.createWindow();
        player.fillView(0xFFFFFF);
        host::showWindow(player.window());
    }
    running_ = true;
    if (players_.empty()) endWhenTold();
    host::run();
    return playsNothing_;
}

StandalonePlayer& Application::addPlayer() {
    if (!timer_) {
        timer_ = host::startTimer(
            0, 10, [](void* application) { static_cast<Application*>(application)->tick(); }, this);
    }
    host::restTimer(timer_, 0);
    players_.emplace_back(new StandalonePlayer(*this));
    players_.back()->startsProgram = !running_;
    return *players_.back();
}

StandalonePlayer* Application::open(const char* text, std::string* problem) {
    std::string ignored;
    if (!problem) problem = &ignored;
    *problem = globals.configProblem;
    if (!problem->empty()) return nullptr;
    const bool isFile = !std::strstr(text, "://") || files.exists(PlatformPath(text));
    // Only who starts the program waits for a pipe's end.
    const std::string path = text;
    const bool mayWait = isFile && !running_ && fromDisk([path] { return isPipe(path); }, false);
    const std::string copy = mayWait ? copyOfPipe(path, files) : "", shown = copy.empty() ? path : copy;
    // Where the disk is slow, the window tells.
    if (isFile) *problem = fromDisk([shown] { return problemOfFile(shown); }, std::string());
    if (!problem->empty()) return nullptr;
    StandalonePlayer& player = addPlayer();
    player.address = text;
    player.createWindow();
    if (copy.empty() ? !player.openUrl(text, isFile) : !playCopy(player, copy)) {
        *problem = !isFile                        ? "This address cannot be loaded."
                   : player.loadProblem().empty() ? "It is damaged."
                                                  : "It cannot be loaded" + player.loadProblem() + ".";
        close(player);
        return nullptr;
    }
    player.rendering.automaticQuality = false;
    player.refreshWindow();  // the first frame's time is still to come
    for (size_t i = players_.size(); i-- > 0;) {
        if (players_[i]->address.empty()) close(*players_[i]);
    }
    return &player;
}

// Under the address that the user has given.
bool Application::playCopy(StandalonePlayer& player, const std::string& path) {
    const std::unique_ptr<PlatformFileStream> file(files.openForRead(PlatformPath(path.c_str())));
    files.deleteFile(PlatformPath(path.c_str()));  // now, or it would outlive a player that is killed
    int64_t size;
    return file && file->getSize(size) &&
           player.playFile(*file, uint32_t(size), fileUrl(player.address.c_str()).text());
}

void Application::reportProblem(const std::string& movie, const std::string& problem) {
    std::fprintf(stderr, "zindo-player: cannot play %s: %s\n", movie.c_str(), problem.c_str());
    if (isOutputRead()) return;
    if (problems_.empty()) problems_.push_back({.value = "The player cannot play this:"});
    problems_.push_back({.kind = host::Field::kAddress, .value = movie});
    problems_.push_back({.value = problem});
    showProblemsSoon();
}

// Without it only what needs it fails.
void Application::reportMissing(const MissingLibrary& library) {
    if (library.isExtra) {
        if (players_.empty()) return;
        Player& player = *players_.front();
        return player.logMessage(Player::kWarning, Message::kLibraryMissing, library.name.c_str());
    }
    std::fprintf(stderr, "zindo-player: a library is missing: %s\n", library.name.c_str());
    if (isOutputRead()) return;
    if (missing_.empty())
        missing_.push_back(
            {.value = "Something will not work, because a library is missing on this computer:"});
    missing_.push_back({.kind = host::Field::kAddress, .value = library.name});
    showProblemsSoon();
}

void Application::showProblemsSoon() {
    if (problemTimer_) return;
    problemTimer_ = host::startTimer(
        0, 1000, [](void* application) { static_cast<Application*>(application)->showProblems(); }, this);
}

void Application::showProblems() {
    host::stopTimer(std::exchange(problemTimer_, nullptr));
    if (isTelling_) return;  // the rest comes behind it
    std::vector<host::Field> fields = std::exchange(problems_, {});
    const std::vector<host::Field> missing = std::exchange(missing_, {});
    fields.insert(fields.end(), missing.begin(), missing.end());
    if (fields.empty() || quitting_) return;
    isTelling_ = true;
    if (noticeTimer_) host::delayTimer(noticeTimer_, kLongestNotice);  // somebody has read the one before
    host::runForm(nullptr, "Zindo Player", fields, {"OK"});
    isTelling_ = false;
    if (running_ && (!problems_.empty() || !missing_.empty())) return showProblemsSoon();
    if (playsNothing_) host::quit();
}

StandalonePlayer* Application::openProjector(const std::string& program, const ProjectorMovie& movie) {
    std::unique_ptr<PlatformFileStream> file(files.openForRead(PlatformPath(program.c_str())));
    int64_t start;
    if (!file || !file->seek(int64_t(movie.start), PlatformFile::kFromStart, start)) return nullptr;
    const bool isUsersOwn = movie.origin.empty();
    globals.getOptionFlags().set(!isUsersOwn);
    StandalonePlayer& player = addPlayer();
    player.address = program;
    player.createWindow();
    const size_t placeEnd = movie.origin.find(' ');
    const CharBuffer address =
        isUsersOwn ? fileUrl(program.c_str()) : CharBuffer::fromCString(movie.origin.c_str() + placeEnd + 1);
    if (!player.playFile(*file, movie.length, address.text())) {
        close(player);
        return nullptr;
    }
    IpAddress place;
    if (place.parse(movie.origin.substr(0, placeEnd), true))
        player.securityManager->sites.contentCame(player.url.host.text(), place);
    return &player;
}

void Application::remove(StandalonePlayer& player) {
    player.closeWindow();
    for (auto it = players_.begin(); it != players_.end(); ++it) {
        if (it->get() != &player) continue;
        closed_.push_back(std::move(*it));
        players_.erase(it);
        break;
    }
    host::restTimer(timer_, 0);
}

void Application::close(StandalonePlayer& player) {
    remove(player);
    if (running_ && players_.empty()) quit();
}

void Application::giveUp(StandalonePlayer& player) {
    remove(player);
    if (running_ && players_.empty()) endWhenTold();
}

// No window is left. The user may have yet to read why.
void Application::endWhenTold() {
    playsNothing_ = true;
    if (!problemTimer_ && !isTelling_) return host::quit();
    noticeTimer_ = host::startTimer(
        kLongestNotice, kLongestNotice, [](void*) { host::quit(); }, nullptr);
}

void Application::quit() {
    for (const auto& player : players_) player->endDebugging();
    quitting_ = true;
    host::quit();
}

void Application::checkSignal() {
    eventfd_t count;
    eventfd_read(endSignalEvent, &count);
    if (!endSignal.exchange(false)) return;
    alarm(0);
    // As if the user did it: a script that waits for him has led here, and does not go on.
    while (!players_.empty()) close(*players_.back());
    quit();
}

// The program is about to end without another word.
void Application::saveStored() {
    alarm(kPatience);
    for (const auto& player : players_) storage_calls::reset(*player);
}

void Application::tick() {
    // First, for they still hold the names of their local connections.
    std::erase_if(closed_, [](const auto& player) { return !player->isBusy(); });
    for (size_t i = 0; i < players_.size(); ++i) players_[i]->networkTick();  // scripts may close windows
    restNetwork();
}

bool Application::restNetwork() {
    for (const MissingLibrary& library : takeMissingLibraries()) reportMissing(library);
    if (!timer_) return true;
    bool isBusy = !closed_.empty() || std::ranges::any_of(players_, &StandalonePlayer::hasFailedUntold);
    std::vector<int> quiet;
    globals.streams.forEach([&](RegisteredStream& stream) {
        if (stream.isFinished() || !stream.owner) return;
        const int descriptor = stream.asSocket() ? stream.asSocket()->quietDescriptor() : -1;
        isBusy |= descriptor < 0;
        if (descriptor >= 0) quiet.push_back(descriptor);
    });
    host::restTimer(timer_, isBusy ? 0 : host::kForever);
    if (isBusy) quiet.clear();
    if (quiet != watched_) watchConnections(std::move(quiet));
    return !isBusy;
}

void Application::watchConnections(std::vector<int> quiet) {
    host::stopWatch(std::exchange(connectionWatch_, nullptr));
    watched_ = std::move(quiet);
    const auto onNews = [](void* application) {
        static_cast<Application*>(application)->watchConnections({});
        host::restTimer(static_cast<Application*>(application)->timer_, 0);
    };
    if (!watched_.empty()) connectionWatch_ = host::startWatch(watched_, onNews, this);
}
