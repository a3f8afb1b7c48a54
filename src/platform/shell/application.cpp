#include "platform/shell/application.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "foundation/platform_path.h"
#include "platform/host/system.h"
#include "platform/shell/install.h"
#include "platform/shell/standalone_player.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

namespace {

std::atomic<bool> endSignal = false;

// Ends the program like its Quit command, so that what movies have stored is saved. The alarm ends it when a
// script does not come back.
void onEndSignal(int) {
    constexpr unsigned kPatience = 2;  // seconds
    endSignal = true;
    alarm(kPatience);
}

// What a program's file has behind it when it carries a movie.
struct Trailer {
    char mark[8];
    uint64_t length;
};
constexpr char kMark[] = "ZMVmovie";

}  // namespace

Application::Application() {
    installSubsystems();
    globals.init(files);
    globals.language = host::language();
}

Application::~Application() {
    players_.clear();
    closed_.clear();
    if (timer_) host::stopTimer(timer_);
    globals.release();
}

int Application::run(int argc, char** argv) {
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) ::signal(signal, onEndSignal);

    ownMovie_ = playOwnMovie();
    if (!ownMovie_) {
        globals.getOptionFlags().set(1);
        globals.getOptionFlags().lock();
        for (int i = 1; i < argc; ++i) {
            if (!open(argv[i])) std::fprintf(stderr, "zindo-player: cannot play %s\n", argv[i]);
        }
        if (players_.empty() && argc > 1) return 1;
    }
    if (players_.empty()) {
        StandalonePlayer& player = addPlayer();
        player.createWindow();
        player.fillView(0xFFFFFF);
        host::showWindow(player.window());
    }
    running_ = true;
    if (!quitting_) host::run();
    return 0;
}

StandalonePlayer& Application::addPlayer() {
    if (!timer_) {
        timer_ = host::startTimer(
            0, 10, [](void* application) { static_cast<Application*>(application)->tick(); }, this);
    }
    players_.emplace_back(new StandalonePlayer(*this));
    return *players_.back();
}

StandalonePlayer* Application::open(const char* path) {
    const bool isFile = files.exists(PlatformPath(path));
    if (!isFile && !std::strstr(path, "://")) return nullptr;
    StandalonePlayer& player = addPlayer();
    player.createWindow();
    if (player.openUrl(path, isFile)) {
        player.automaticQuality = false;
        return &player;
    }
    close(player);
    return nullptr;
}

bool Application::playOwnMovie() {
    std::error_code error;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe", error);
    std::unique_ptr<PlatformFileStream> file(files.openForRead(PlatformPath(program.c_str())));
    int64_t end, start;
    uint32_t count;
    Trailer trailer;
    if (!file || !file->seek(-int64_t{sizeof trailer}, PlatformFile::fromEnd, end) ||
        !file->read(&trailer, sizeof trailer, count) || count != sizeof trailer ||
        std::memcmp(trailer.mark, kMark, sizeof trailer.mark) != 0 || trailer.length > uint64_t(end) ||
        trailer.length > INT32_MAX ||
        !file->seek(end - int64_t(trailer.length), PlatformFile::fromStart, start)) {
        return false;
    }
    globals.getOptionFlags().set(0);
    StandalonePlayer& player = addPlayer();
    player.createWindow();
    if (player.playFile(*file, static_cast<uint32_t>(trailer.length), fileUrl(program.c_str()).text()))
        return true;
    close(player);
    return false;
}

void Application::close(StandalonePlayer& player) {
    player.closeWindow();
    for (auto it = players_.begin(); it != players_.end(); ++it) {
        if (it->get() != &player) continue;
        closed_.push_back(std::move(*it));
        players_.erase(it);
        break;
    }
    if (running_ && players_.empty()) quit();
}

void Application::quit() {
    quitting_ = true;
    host::quit();
}

void Application::tick() {
    if (endSignal.exchange(false)) {
        alarm(0);
        quit();
    }
    for (size_t i = 0; i < players_.size(); ++i) players_[i]->networkTick();  // scripts may close windows
    std::erase_if(closed_, [](const auto& player) { return !player->isBusy(); });
}
