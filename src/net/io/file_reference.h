#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "foundation/url.h"
#include "net/io/file_chooser.h"

class FileJob;
class PlatformFileStream;

// One file that the user has chosen for a script, and what is done with it: sent to a server, filled from
// one, read or written. The file references of both script machines derive from it; they make the checks that
// come before an operation, and tell the script what happens. Nothing happens inside a script's call.
class FileReference : public FileChooser {
  public:
    explicit FileReference(Player& player);

    static bool isValidName(const std::string& name);
    static std::string nameFromUrl(const char* url);  // empty: it names no file

    // The administrator's rules for the host of a movie
    static bool mayUpload(const Player& player, const SecurityContext& asking);
    static bool mayDownload(const Player& player, const SecurityContext& asking);

    const std::string& path() const { return path_; }  // empty: nothing is chosen
    std::string name() const;
    const Url& target() const { return url_; }       // of the latest transfer
    bool isToBeRead() const { return isToBeRead_; }  // chosen to be sent or read, not to be written
    void choose(const std::string& path, bool toBeRead);

    // Each of them opens a dialog first. False: one is open already.
    bool browseOne(SecurityContext& asking, std::vector<FileFilter> filters) {
        return browse(asking, Choose::kFile, std::move(filters));
    }
    bool download(SecurityContext& asking, const Url& url, const std::string& name);
    bool save(SecurityContext& asking, std::vector<uint8_t> bytes, const std::string& name);

    void upload(SecurityContext& asking, const Url& url, const std::string& field);
    void load();
    void cancel();  // a transfer, without a word

    // For a URL that cannot be used: the script is told as of a transfer that has begun.
    void fail(SecurityContext& asking, const Url& url);
    void forbid(SecurityContext& asking, const Url& url, bool isUpload);

    std::string variables;  // sent along: "name=value&..."

    void stop() override;

  protected:
    ~FileReference();

    bool isBusy() const override;
    void service() override;
    void onChosen(const Paths& paths) override;

    virtual void onSelect() = 0;
    virtual void onCancel() = 0;
    virtual void onOpen() = 0;
    virtual void onProgress(int64_t done, int64_t total) = 0;
    virtual void onComplete() = 0;
    virtual void onReply(const std::string& /*text*/) = 0;  // of the server, after an upload
    virtual void onHttpError(int32_t status) = 0;           // of an upload
    virtual void onIOError(const char* url) = 0;            // empty: no URL is concerned
    virtual void onRefused(SecurityContext& asking, const char* url, bool isUpload) = 0;
    virtual bool onLoaded(std::span<const uint8_t> /*piece*/) { return false; }  // false: there is no room

  private:
    class Download;
    class Upload;
    class UploadReply;
    using Handle = std::shared_ptr<FileReference*>;  // holds null once the transfer is over

    std::function<std::unique_ptr<PlatformFileStream>()> opener() const;
    void begin(SecurityContext& asking, const Url& url);
    void end();
    void refuse(bool isUpload);
    void report(int64_t done);
    void tellProgress();
    void finish(bool success);
    void startDownload();
    void startUpload();
    void startSaving();
    void serviceJob();

    std::string path_;
    bool isToBeRead_ = false;

    // What starts when the user has chosen a place
    enum class Next { kNothing, kDownload, kSave } next_ = Next::kNothing;
    std::vector<uint8_t> bytes_;

    Member<SecurityContext> asker_;
    Url url_;
    Handle transfer_;
    enum class Failure { kNone, kFailed, kForbiddenUpload, kForbiddenDownload } failure_ = Failure::kNone;

    std::unique_ptr<FileJob> measured_;  // before an upload: the disk is asked how long the file is
    std::string field_;                  // its name in the form

    std::unique_ptr<FileJob> job_;
    uint32_t jobNumber_ = 0;
    bool jobIsOpen_ = false;

    int64_t done_ = 0, total_ = 0;
    bool hasProgress_ = false;
};
