/*
 * Carries a chosen file through a download, an upload, a read or a save, and tells the derived
 * class by its handlers. Dialog answers arrive in onChosen(), and service() does the rest once a
 * frame: it reports stored failures, starts measured uploads, passes on progress and moves the
 * disk job. A transfer and its request share a handle that end() sets to null, so a request that
 * outlives its transfer no longer reaches the reference. State is cleared before the closing
 * handlers run, which leaves them free to start something new.
 */
#include "net/io/file_reference.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "foundation/strings/url_text.h"
#include "foundation/strings/utf.h"
#include "net/io/file_job.h"
#include "net/io/save_file.h"
#include "net/io/upload_body.h"
#include "player/core/player.h"
#include "player/core/script_run.h"

// --- Names and rules

// Hidden files steer programs, and marks of direction make a name look as if it ended in another way.
static bool isHarmless(char16_t sign) {
    constexpr std::pair<char16_t, char16_t> kUnseen[] = {
        {0, 0x1F}, {0x7F, 0x9F}, {0x61C, 0x61C}, {0x200E, 0x200F}, {0x2028, 0x202E}, {0x2066, 0x2069}};
    return std::u16string_view(u"/\\:*?\"<>%|").find(sign) == std::u16string_view::npos &&
           std::ranges::none_of(kUnseen,
                                [sign](auto range) { return sign >= range.first && sign <= range.second; });
}

bool FileReference::isValidName(const std::string& name) {
    std::u16string signs(name.size(), 0);
    // UTF-16 never needs more units than UTF-8 has bytes, so the buffer is large enough and is
    // then cut to what was written.
    signs.resize(utf8ToUtf16(name.data(), name.size(), signs.data(), signs.size()));
    // An empty name passes, as it has no sign that could be refused.
    return !signs.starts_with(u'.') && std::ranges::all_of(signs, isHarmless);
}

std::string FileReference::nameFromUrl(const char* url) {
    const std::string text = url;
    // For "dir/b.txt?x=1" the last separator is at 3 and the question mark at 9, which leaves the
    // five signs of "b.txt". Without a question mark the length is huge, and substr() stops at the
    // end of the text.
    const size_t start = text.find_last_of(":/");
    return start == text.npos ? "" : text.substr(start + 1, text.find('?', start) - start - 1);
}

// The list of domains counts only where uploads are disabled. localFileReadDisable comes first,
// and no listed domain overrides it; mayDownload() works the same way.
bool FileReference::mayUpload(const Player& player, const SecurityContext& asking) {
    const PlayerGlobals& globals = *player.globals;
    return !globals.config.localFileReadDisable &&
           (!globals.config.fileUploadDisable || globals.isFileUploadEnabledDomain(asking.url().host.text()));
}

bool FileReference::mayDownload(const Player& player, const SecurityContext& asking) {
    const PlayerGlobals& globals = *player.globals;
    return !globals.config.localFileReadDisable &&
           (!globals.config.fileDownloadDisable ||
            globals.isFileDownloadEnabledDomain(asking.url().host.text()));
}

std::string FileReference::name() const {
    return std::filesystem::path(path_).filename();
}

void FileReference::choose(const std::string& path, bool toBeRead) {
    path_ = path;
    isToBeRead_ = toBeRead;
}

// --- Transfers

class FileReference::Download final : public LoadTarget {
  public:
    explicit Download(FileReference& reference)
        : LoadTarget(reference.player_.gc, NavigationKind::kData, true),
          transfer_(reference.transfer_),
          file_(reference.player_.globals->files(), reference.path_),
          origin_(reference.asker_->url().text.text()) {}

    // False once end() has run for this transfer, even if the reference has begun another one.
    bool isWanted() const override { return *transfer_; }

    void onRefused(Refusal) override {
        if (FileReference* const reference = *transfer_) reference->refuse(false);
    }
    bool onOpen() override {
        // Asked again afterwards, because the handler may cancel the transfer.
        if (isWanted()) (*transfer_)->onOpen();
        return isWanted();
    }
    void onContentLength(int64_t length) override {
        if (isWanted()) (*transfer_)->total_ = length;
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr int64_t kFirstReport = 12;
        if (!isWanted() || !count) return isWanted();
        FileReference& reference = **transfer_;
        if (!file_.write(data, count)) {
            reference.finish(false);
            return false;
        }
        received_ += count;
        // Smaller amounts are not reported: a file of 5 bytes completes without any onProgress().
        if (received_ >= kFirstReport) reference.report(received_);
        return true;
    }
    void onEnd(bool success) override {
        // The file is committed while the argument of finish() is worked out, so it is in place
        // before onComplete(). An empty answer counts as a failure and is not committed.
        if (!isWanted()) return;
        // Set before finish(), which sends the last progress with this total.
        if (success) (*transfer_)->total_ = received_;  // which not every server tells before
        (*transfer_)->finish(success && received_ && file_.commit(url.text.text(), origin_));
    }

  private:
    const Handle transfer_;
    SaveFile file_;
    const std::string origin_;
    int64_t received_ = 0;
};

class FileReference::Upload final : public UploadBody {
  public:
    template <class... Arguments>
    Upload(const Handle& transfer, Arguments&&... arguments)
        : UploadBody(std::forward<Arguments>(arguments)...), transfer_(transfer) {}

    void onSent(int64_t count) override {
        // Never more than the length of the file: with 1,050 bytes sent for a file of 1,000, the
        // script hears of 1,000.
        if (FileReference* const reference = *transfer_)
            reference->report(std::min(count, reference->total_));
    }

  private:
    const Handle transfer_;
};

class FileReference::UploadReply final : public LoadTarget {
  public:
    explicit UploadReply(FileReference& reference)
        : LoadTarget(reference.player_.gc, NavigationKind::kData, true), transfer_(reference.transfer_) {}

    bool isWanted() const override { return *transfer_; }

    void onRefused(Refusal) override {
        if (FileReference* const reference = *transfer_) reference->refuse(true);
    }
    bool onOpen() override {
        if (isWanted()) (*transfer_)->onOpen();
        return isWanted();
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        constexpr size_t kLongest = 64 << 20;
        // The size is checked before appending, so the reply may pass 64 MiB by one portion. What
        // follows is dropped, but the transfer goes on.
        if (reply_.size() < kLongest) reply_.append(data, data + count);
        return isWanted();
    }
    void onEnd(bool success) override {
        constexpr int32_t kOk = 200;
        FileReference* const reference = *transfer_;
        if (!reference) return;
        // A status of 0 is no error here, and `success` decides. Any other than 200 leads to
        // onHttpError() in place of onComplete() or onIOError().
        if (statusCode && statusCode != kOk) {
            reference->end();
            return reference->onHttpError(statusCode);
        }
        reference->finish(success);
        if (success && !reply_.empty()) reference->onReply(reply_);
    }

  private:
    const Handle transfer_;
    std::string reply_;
};

FileJob::Open FileReference::opener() const {
    constexpr int64_t kLargest = 0xFFFFFFFF;  // scripts count with 32 bits
    // Holds its own copy of the path, as it runs on a job's thread while the reference may already
    // have another one. A file above 4,294,967,295 bytes is treated like a missing one.
    return [&files = player_.globals->files(), path = path_] {
        std::unique_ptr<PlatformFileStream> file(files.openForRead(PlatformPath(path.c_str())));
        int64_t size;
        return file && file->getSize(size) && size <= kLargest ? std::move(file) : nullptr;
    };
}

void FileReference::begin(SecurityContext& asking, const Url& url) {
    // Cuts off the request of an earlier transfer before the new handle is made; two requests
    // would otherwise report to one reference.
    end();
    transfer_ = std::make_shared<FileReference*>(this);
    asker_ = &asking;
    url_ = url;
    done_ = total_ = 0;
    stayAlive();
}

void FileReference::end() {
    // Clears the member and also the pointer that the request's objects share. A second call does
    // nothing here.
    if (transfer_) *std::exchange(transfer_, nullptr) = nullptr;
    measured_.reset();
    hasProgress_ = false;
    failure_ = Failure::kNone;
}

void FileReference::refuse(bool isUpload) {
    // asker_ and url_ survive end(), so the handler can still be told about them.
    end();
    onRefused(*asker_, url_.text.text(), isUpload);
}

void FileReference::report(int64_t done) {
    // Only notes a change. However many portions arrive between two frames, service() makes one
    // onProgress() of them.
    hasProgress_ |= done != std::exchange(done_, done);
}

void FileReference::tellProgress() {
    if (std::exchange(hasProgress_, false)) onProgress(done_, total_);
}

void FileReference::finish(bool success) {
    // The progress handler may cancel or begin another transfer, which replaces transfer_. This
    // copy still tells whether the one being finished is in force.
    const Handle transfer = transfer_;
    if (success) tellProgress();
    if (!*transfer) return;  // the script has cancelled it
    // Comes before the handlers, as it would otherwise wipe out a transfer that they start.
    end();
    if (success) {
        onComplete();
    } else {
        onIOError(url_.text.text());
    }
}

bool FileReference::download(SecurityContext& asking, const Url& url, const std::string& name) {
    if (!ask(asking, [name](host::Window* window, const SecurityContext& context) -> Paths {
            const std::string path = chooseSavePath(window, context, name);
            return path.empty() ? Paths() : Paths{path};
        })) {
        return false;
    }
    // Reached only when the question was accepted, so a refused call leaves the earlier choice as
    // it was. The dialog opens from the event loop, after these fields are set.
    choose("", false);
    asker_ = &asking;
    url_ = url;
    next_ = Next::kDownload;
    return true;
}

void FileReference::startDownload() {
    // A copy, because begin() assigns its argument to url_.
    begin(*asker_, Url(url_));
    auto request = std::make_unique<UrlRequest>(player_, asker_);
    request->url = url_.text;
    if (!variables.empty()) request->setPostData(variables);
    request->loadTarget = std::make_unique<Download>(*this);
    // Only stored: service() reports it in a later frame, so onSelect() still comes first.
    if (!player_.submitRequest(request.release())) failure_ = Failure::kFailed;
}

void FileReference::upload(SecurityContext& asking, const Url& url, const std::string& field) {
    begin(asking, url);
    field_ = field;
    // A piece size of 0 asks for the length alone. service() calls startUpload() when the disk has
    // answered.
    measured_ = FileJob::load(opener(), 0);
}

void FileReference::startUpload() {
    // The total is still -1 if the file could not be opened. Missing, oversized and empty files
    // thus all become 0 and fail alike.
    total_ = std::max<int64_t>(measured_->total(), 0);
    measured_.reset();
    if (!total_) return void(failure_ = Failure::kFailed);
    std::vector<UploadBody::Variable> fields =
        decodeUrlVariables(variables, {.movieVersion = player_.movieVersion()});
    // From "a=1&b=&=2" only a=1 is sent.
    std::erase_if(fields, [](const auto& field) { return field.first.empty() || field.second.empty(); });
    auto body = std::make_unique<Upload>(transfer_, opener(), total_, name(), field_, fields);
    auto request = std::make_unique<UrlRequest>(player_, asker_);
    request->url = url_.text;
    // Has to be read before `body` is moved into the request.
    request->headers.assign(body->contentType().c_str());
    request->longBody = std::move(body);
    request->loadTarget = std::make_unique<UploadReply>(*this);
    if (!player_.submitRequest(request.release())) failure_ = Failure::kFailed;
}

void FileReference::fail(SecurityContext& asking, const Url& url) {
    // Makes the reference busy, so that serviceAll() comes by and the failure is told in a later
    // frame.
    begin(asking, url);
    failure_ = Failure::kFailed;
}

void FileReference::forbid(SecurityContext& asking, const Url& url, bool isUpload) {
    begin(asking, url);
    failure_ = isUpload ? Failure::kForbiddenUpload : Failure::kForbiddenDownload;
}

// --- Reading and writing on this machine

void FileReference::load() {
    constexpr uint32_t kPiece = 512 * 1024;
    job_ = FileJob::load(opener(), kPiece);
    // Lets serviceJob() notice that a handler has replaced the job it was working on.
    ++jobNumber_;
    jobIsOpen_ = false;
    done_ = total_ = 0;
    stayAlive();
}

bool FileReference::save(SecurityContext& asking, std::vector<uint8_t> bytes, const std::string& name) {
    // Uses the dialog of download() with an empty URL; next_ is then changed so that onChosen()
    // writes the bytes and sends no request.
    if (!download(asking, Url(), name)) return false;
    bytes_ = std::move(bytes);
    next_ = Next::kSave;
    return true;
}

void FileReference::startSaving() {
    // Taken before the bytes are moved to the job.
    total_ = int64_t(bytes_.size());
    done_ = 0;
    job_ = FileJob::save(player_.globals->files(), path_, std::move(bytes_), asker_->url().text.text());
    ++jobNumber_;
    jobIsOpen_ = false;
}

void FileReference::serviceJob() {
    // Handles at most one piece per frame and checks after each handler whether the job is still
    // the same. A load of 600,000 bytes reports 524,288 in one frame, then 600,000 and its
    // completion in another.
    const uint32_t number = jobNumber_;
    auto isOver = [&] { return !job_ || jobNumber_ != number; };  // a handler may have seen to that
    const FileJob::State state = job_->state();
    std::optional<std::vector<uint8_t>> piece;
    if (job_->isLoad) {
        // The disk has not told the length yet, so the next frame tries again.
        if (state != FileJob::kFailed && job_->total() < 0) return;
        total_ = std::max<int64_t>(job_->total(), 0);
        piece = job_->takePiece();
    }
    // A load that has failed drops the pieces still queued. onLoaded() ends the job in the same
    // way by returning false.
    if (state == FileJob::kFailed || (piece && !onLoaded(*piece))) {
        job_.reset();
        return onIOError("");
    }
    const bool isSaved = !job_->isLoad && state == FileJob::kDone;
    // A load counts the bytes handed to the script, a save those written to the disk.
    const int64_t done = job_->isLoad ? done_ + int64_t(piece ? piece->size() : 0) : job_->done();
    if (!jobIsOpen_ && (job_->isLoad || done)) {
        jobIsOpen_ = true;
        onOpen();
        if (isOver()) return;
    }
    // Saving no bytes never changes `done`, so that case gets its one onProgress(0, 0) here.
    if (done != std::exchange(done_, done) || (isSaved && !total_)) {
        onProgress(done_, total_);
        if (isOver()) return;
    }
    // A load is complete when the script has had its bytes, not when the thread has read them:
    // pieces may still be queued after kDone.
    if (isSaved || (job_->isLoad && done_ == total_)) {
        job_.reset();
        onComplete();
    }
}

// --- The player

FileReference::FileReference(Player& player) : FileChooser(player) {}

FileReference::~FileReference() {
    // Requests may still be running, and their handles must not point to a destroyed reference.
    end();
}

bool FileReference::isBusy() const {
    return FileChooser::isBusy() || transfer_ || job_;
}

void FileReference::service() {
    // Both branches run end(), which clears failure_, so a failure is told once.
    if (failure_ == Failure::kFailed) return finish(false);
    if (failure_ != Failure::kNone) return refuse(failure_ == Failure::kForbiddenUpload);
    if (measured_ && measured_->state() != FileJob::kRunning) startUpload();
    tellProgress();
    // Looked at after tellProgress(), whose handler may have cancelled the job.
    if (job_) serviceJob();
}

void FileReference::onChosen(const Paths& paths) {
    // Cleared for a cancelled dialog too, or the next browse would start an old download or save.
    const Next next = std::exchange(next_, Next::kNothing);
    if (paths.empty()) {
        bytes_ = {};
        return onCancel();
    }
    // Only a plain browse leaves kNothing, and its file is the one to be read.
    choose(paths[0], next == Next::kNothing);
    if (next == Next::kDownload) startDownload();
    if (next == Next::kSave) startSaving();
    onSelect();
}

void FileReference::cancel() {
    end();
    // Destroying a running job tells it to end and may wait briefly. A save that has not reached
    // its commit is given up.
    job_.reset();
}

// The user has chosen a place and expects his file there.
void FileReference::stop() {
    // Has to come before cancel(), which would give up the save. It waits five seconds at most.
    if (job_ && !job_->isLoad) job_->finish();
    cancel();
    FileChooser::stop();
}
