/*
 * Gives script objects the native side of choosing, uploading and downloading files. Script calls
 * arrive by number through kMethods and kListMethods; for a single file, onFile finds the native
 * object that construct attached, works out what the asker may do and passes both on as a Call.
 * News comes back the other way, through the private overrides, which broadcast it to the
 * listeners of the script object. A list attaches its chooser at the first browse that gets that
 * far, and onChosen then fills its "fileList" with newly constructed FileReference objects.
 */
#include "net/io/file_reference.h"

#include <optional>
#include <string>
#include <vector>

#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "player/core/permissions.h"
#include "security/navigation.h"
#include "security/scoped_context.h"
#include "vm1/builtins/library.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// FileReference and FileReferenceList: files that the user chooses. What happens is told to their listeners,
// each time with the object first.
namespace {

constexpr uint32_t kFileReference = 2204, kFileReferenceList = 2205;
constexpr int32_t kFirstVersion = 8;  // of movies that know them

// Broadcasts one message, then runs the scripts that were queued. The inner block ends the handler
// scope first, so that the queued scripts do not run within it. A null object means that nobody is
// left to tell, and nothing happens.
void tellListeners(Ork1Object* object, const char* message, std::initializer_list<Ork1Atom> more = {}) {
    if (!object) return;
    Player& player = object->player();
    {
        const HandlerScope scope(*object);
        Ork1Atom arguments[3] = {Ork1Atom::rawObject(object)};
        // The array has three places and the object takes the first, so "more" may hold two values
        // at most, as onProgress does. A third would be written past the end.
        std::ranges::copy(more, arguments + 1);
        player.ork1->broadcastMessage(object, player.ork1->makeName(message), arguments,
                                      uint32_t(1 + more.size()));
    }
    player.runQueuedScripts();
}

class Ork1FileReference final : public GCFinalizable, public FileReference {
  public:
    explicit Ork1FileReference(Ork1Object& object) : FileReference(object.player()) {
        object_ = object.weakClipHandle();
    }

  private:
    void tell(const char* message, std::initializer_list<Ork1Atom> more = {}) {
        // The object is looked up anew for every message and may be null by then; tellListeners
        // accepts that.
        tellListeners(object_->resolve(true), message, more);
    }
    const void* scriptObject() const override { return object_->resolve(true); }

    void onSelect() override { tell("onSelect"); }
    void onCancel() override { tell("onCancel"); }
    void onOpen() override { tell("onOpen"); }
    void onProgress(int64_t done, int64_t total) override {
        tell("onProgress", {player_.ork1->number(double(done)), player_.ork1->number(double(total))});
    }
    void onComplete() override { tell("onComplete"); }
    void onReply(const std::string& text) override {
        tell("onUploadCompleteData", {player_.ork1->text(text.c_str(), kFirstVersion)});
    }
    void onHttpError(int32_t status) override { tell("onHTTPError", {player_.ork1->number(status)}); }
    // The text of the error is dropped: listeners get the object alone.
    void onIOError(const char*) override { tell("onIOError"); }
    // Whatever was refused, and why, the script sees the same text.
    void onRefused(SecurityContext&, const char*, bool) override {
        tell("onSecurityError", {player_.ork1->text("securitySandboxError")});
    }

    Member<ClipHandle> object_;
};

class Ork1FileList final : public GCFinalizable, public FileChooser {
  public:
    explicit Ork1FileList(Ork1Object& object) : FileChooser(object.player()) {
        object_ = object.weakClipHandle();
    }

  private:
    void onChosen(const Paths& paths) override;
    const void* scriptObject() const override { return object_->resolve(true); }

    Member<ClipHandle> object_;
};

template <class Native>
Native* nativeOf(Ork1Object* object) {
    // Null for a null object, for one with nothing native behind it and for one whose native
    // object is of another class. A method borrowed by a foreign object thus finds no file, and
    // onFile returns.
    return object ? dynamic_cast<Native*>(object->behind().nativeObject.get()) : nullptr;
}

template <class Native>
Native* attach(Ork1Object& object) {
    // An object gets at most one native side. A second call with the same class returns the first
    // native object, so its state is kept; if something else already sits there, the answer is
    // null and nothing is replaced.
    if (object.behind().nativeObject || object.behind().nativeData) return nativeOf<Native>(&object);
    auto* const native = gcNew<Native>(object.player().gc, 0, object);
    object.ensureExtension().nativeObject = native;
    return native;
}

// --- Arguments

// False: they are not as they must be. This system knows files by their endings alone, but the types of
// another one are given for all filters or for none.
bool readFilters(Ork1NativeCall& call, std::vector<FileFilter>* filters) {
    constexpr int32_t kMostFilters = 1000;  // an array may claim any length
    // Without arguments there is no filter to check, which is valid. An argument that is no array,
    // or an empty one, is not: it counts as length 0 and is refused below. After a refusal the
    // vector may be partly filled, so callers must not use it.
    if (!call.argumentCount) return true;
    Ork1Machine& machine = call.machine();
    const Ork1Atom list = call.arguments[0].plain();
    const int32_t count = list.isObject() ? list.object()->getLength() : 0;
    if (count < 1 || count > kMostFilters) return false;
    bool haveTypes = false;
    for (int32_t i = 0; i < count; ++i) {
        Ork1Atom filter, description, extension, type;
        if (!list.object()->getElement(i, &filter) || !filter.plain().isObject()) return false;
        Ork1Object* const object = filter.plain().object();
        if (!machine.getMemberByName(object, "description", &description) ||
            !machine.getMemberByName(object, "extension", &extension)) {
            return false;
        }
        filters->push_back({bytesOf(machine, description), bytesOf(machine, extension)});
        if (filters->back().description.empty() || filters->back().extensions.empty()) return false;
        const bool hasType = machine.getMemberByName(object, "macType", &type);
        // The first filter decides for the rest. If it has a "macType" and the second has none,
        // hasType is false while haveTypes is true, and the whole list is refused. The type itself
        // must not be empty but is not stored.
        if (i == 0) haveTypes = hasType;
        if (hasType != haveTypes || (hasType && bytesOf(machine, type).empty())) return false;
    }
    return true;
}

// --- FileReference

struct Call {
    Ork1NativeCall& native;
    Ork1FileReference& file;
    SecurityContext& context;
    // At least one of them is true when a method gets the call, since onFile has checked that.
    // Which one it needs is for the method to test; cancel and the accessors are content with
    // either.
    bool mayUpload, mayDownload;
};

// Wraps a function for kMethods, so that it need not check for a native object or an asker itself.
// If one of them is absent, the result is left untouched.
template <void (*method)(Call& call)>
void onFile(Ork1NativeCall& native) {
    Ork1Object* const object = native.thisObject();
    Ork1FileReference* const file = nativeOf<Ork1FileReference>(object);
    SecurityContext* const context = native.asker();
    if (!file || !context) return;
    Call call{native, *file, *context, FileReference::mayUpload(native.player, *context),
              FileReference::mayDownload(native.player, *context)};
    // The answer unless the method sets another. This is why browse, upload and download can
    // simply return when they refuse.
    native.result = Ork1Atom::boolean(false);
    if (call.mayUpload || call.mayDownload) method(call);
}

// Wraps the getters that need a chosen file. While the path is empty the property is undefined,
// and the getter is not called.
template <void (*method)(Call& call)>
void getOf(Call& call) {
    call.native.result = Ork1Atom::undefined();
    if (!call.file.path().empty()) method(call);
}

void construct(Ork1NativeCall& call) {
    // The numbers are those of kMethods below. 1000 has no entry there, so postData, with 310, is
    // the one property with a setter of its own.
    static constexpr struct {
        const char* name;
        uint32_t getter, setter;
    } kProperties[] = {{"name", 300, 1000},         {"type", 301, 1000},
                       {"size", 303, 1000},         {"modificationDate", 304, 1000},
                       {"creationDate", 305, 1000}, {"creator", 307, 1000},
                       {"postData", 309, 310}};
    Ork1Object* const object = call.openObject(call.argument(0));
    SecurityContext* const context = object ? object->securityContext : nullptr;
    // One of the two rights is enough. With neither, the object gets no accessors and no native
    // side, and every later method on it ends in onFile.
    if (!context || (!FileReference::mayUpload(call.player, *context) &&
                     !FileReference::mayDownload(call.player, *context))) {
        return;
    }
    for (const auto& [name, getter, setter] : kProperties)
        object->addNativeAccessorByName(name, kFileReference, getter, setter, 0);
    attach<Ork1FileReference>(*object);
}

void browse(Call& call) {
    std::vector<FileFilter> filters;
    if (!call.mayUpload || call.native.player.permissions.allowNetworkingMode == Permissions::kNoNetworking ||
        !readFilters(call.native, &filters)) {
        return;
    }
    call.native.result = Ork1Atom::boolean(call.file.browseOne(call.context, std::move(filters)));
}

// The URL of a transfer, or none and the reason is told.
std::optional<Url> transferUrl(Call& call, bool isUpload) {
    Url url;
    // Reads the first argument unchecked, so callers must have made sure that there is one. The
    // URL of the asking context is the base for relative ones.
    url.set(bytesOf(call.native.machine(), call.native.arguments[0]).c_str(), &call.context.url());
    if (!url.hasText() || url.scheme != Url::kWeb) {
        // An upload reports an unusable URL through the file; a download is silent here and just
        // answers false.
        if (isUpload) call.file.fail(call.context, url);
        return std::nullopt;
    }
    if (checkUrlNavigation(url.text.text(), call.context, call.native.player, NavigationKind::kData) ==
        AccessStatus::kAllowed) {
        return url;
    }
    // Unlike an unusable URL, a forbidden one is reported for both directions.
    call.file.forbid(call.context, url, isUpload);
    return std::nullopt;
}

void upload(Call& call) {
    Ork1NativeCall& native = call.native;
    if (!call.mayUpload || !call.file.isToBeRead() || !native.argumentCount) return;
    // The name of the form field. It falls back to "Filedata" when the argument is left out, not
    // when it is given as an empty text or as "null": those two end the call before the URL is
    // looked at.
    const std::string field =
        native.argumentCount > 1 ? bytesOf(native.machine(), native.arguments[1]) : "Filedata";
    if (field.empty() || field == "null") return;
    const std::optional<Url> url = transferUrl(call, true);
    if (!url) return;
    call.file.upload(call.context, *url, field);
    // True means that the transfer has been handed over, not that it succeeded.
    native.result = Ork1Atom::boolean(true);
}

void download(Call& call) {
    Ork1NativeCall& native = call.native;
    if (!call.mayDownload || !native.argumentCount || bytesOf(native.machine(), native.arguments[0]).empty())
        return;
    std::string name = native.argumentCount > 1 ? bytesOf(native.machine(), native.arguments[1]) : "";
    // Checks what the movie has passed, before any URL is judged. A name taken from the URL
    // further down has not been through this, hence the second check there.
    if (!FileReference::isValidName(name)) return;
    const std::optional<Url> url = transferUrl(call, false);
    if (!url) return;
    if (name.empty()) name = FileReference::nameFromUrl(url->text.text());
    // The order matters: the transfer is not started unless the final name is neither empty nor
    // invalid.
    const bool starts =
        !name.empty() && FileReference::isValidName(name) && call.file.download(call.context, *url, name);
    native.result = Ork1Atom::boolean(starts);
}

void cancel(Call& call) {
    // Replaces the false of onFile, as cancelling has no outcome to report.
    call.native.result = Ork1Atom::undefined();
    call.file.cancel();
}

void getName(Call& call) {
    call.native.result = call.native.machine().text(call.file.name().c_str());
}

void getSize(Call& call) {
    int64_t size;
    const PlatformPath path(call.file.path().c_str());
    // The size is read only if the call has succeeded, as it is not set before. A file of
    // 4294967295 bytes gives its size; with one byte more the answer is 0, the same as for a file
    // whose size can't be found.
    const bool isKnown = call.native.player.globals->files().getFileSize(path, size) && size <= 0xFFFFFFFF;
    call.native.result = call.native.machine().number(isKnown ? double(size) : 0);
}

template <bool created>
void getDate(Call& call) {
    Ork1Machine& machine = call.native.machine();
    double times[2];
    Ork1Object* const constructor = globalClass(machine, {"Date"});
    // The flag serves as index: place 1 receives the creation time and place 0 the modification
    // time, so getDate<true> picks the former. On failure the undefined set by getOf remains.
    if (!call.native.player.globals->files().getFileTimes(PlatformPath(call.file.path().c_str()), times[true],
                                                          times[false]) ||
        !constructor) {
        return;
    }
    const Ork1Atom time = machine.number(times[created]);
    call.native.result = machine.construct(constructor, &time, 1);
}

void getPostData(Call& call) {
    call.native.result = call.file.variables.empty()
                             ? Ork1Atom::undefined()
                             : call.native.machine().text(call.file.variables.c_str());
}

void setPostData(Call& call) {
    const std::string text = bytesOf(call.native.machine(), call.native.argument(0));
    // An empty text or "null" leaves the earlier value in place.
    if (!text.empty() && text != "null") call.file.variables = text;
}

// Files have neither types nor creators here: "type" and "creator" stay undefined.
constexpr Ork1NativeMethod kMethods[] = {
    {0, onFile<browse>},
    {1, onFile<upload>},
    {2, onFile<download>},
    {3, onFile<cancel>},
    {200, construct},
    {300, onFile<getOf<getName>>},
    {303, onFile<getOf<getSize>>},
    {304, onFile<getOf<getDate<false>>>},
    {305, onFile<getOf<getDate<true>>>},
    {309, onFile<getPostData>},
    {310, onFile<setPostData>},
};

// --- FileReferenceList

void browseMany(Ork1NativeCall& call) {
    // Does not pass through onFile, which wants a native object to exist already: here attach
    // makes it on demand. The checks of rights are therefore repeated.
    Ork1Object* const object = call.openThis();
    SecurityContext* const context = call.asker();
    if (!object || !context) return;
    call.result = Ork1Atom::boolean(false);
    std::vector<FileFilter> filters;
    if (!FileReference::mayUpload(call.player, *context) ||
        call.player.permissions.allowNetworkingMode == Permissions::kNoNetworking ||
        !readFilters(call, &filters)) {
        return;
    }
    Ork1FileList* const list = attach<Ork1FileList>(*object);
    Ork1Object* const files = call.machine().newArray();
    if (!list || !files) return;
    // Each browse starts with a new array, put in place before the chooser is asked. After a
    // cancelled choice the list is therefore empty and does not show the files of an earlier one.
    object->setMemberByName("fileList", Ork1Atom::rawObject(files));
    call.result = Ork1Atom::boolean(list->browse(*context, Choose::kFiles, std::move(filters)));
}

void Ork1FileList::onChosen(const Paths& paths) {
    Ork1Object* const object = object_->resolve(true);
    if (!object) return;
    Ork1Machine& machine = *player_.ork1;
    {
        // These rights hold while the objects are made and end with the block, before the
        // listeners are told.
        const CalleeRights rights(player_, object->securityContext);
        Ork1Atom list;
        Ork1Object* const constructor = globalClass(machine, {"zindo", "net", "FileReference"});
        // The array is read back from the object, where scripts can reach it, so it may have been
        // replaced or removed since browseMany set it.
        const bool isReady =
            constructor && machine.getMemberByName(object, "fileList", &list) && list.plain().isObject();
        for (size_t i = 0; isReady && i < paths.size(); ++i) {
            const Ork1Atom made = machine.construct(constructor, nullptr, 0);
            Ork1FileReference* const file =
                made.isObject() ? nativeOf<Ork1FileReference>(made.object()) : nullptr;
            // The class is looked up by name and may yield something without a native file; the
            // rest of the paths is then dropped, while the files already added stay.
            if (!file) break;
            file->choose(paths[i], true);
            list.plain().object()->arrayPush(made);
        }
    }
    // No paths mean that the user has cancelled. The message depends on the paths alone, not on
    // whether the list could be filled.
    tellListeners(object, paths.empty() ? "onCancel" : "onSelect");
}

constexpr Ork1NativeMethod kListMethods[] = {{0, browseMany}};

}  // namespace

const Ork1NativeClass fileReferenceClass{kFileReference, kMethods};
const Ork1NativeClass fileReferenceListClass{kFileReferenceList, kListMethods};
