/*
 * Lets scripts choose files and then upload, download, load or save them. Each native first checks
 * permission, the order of calls and its arguments, and only then starts the operation in the
 * native base class. That class reports back through the on... methods, which turn its reports
 * into script events. Bytes of a load gather in loaded, which scripts see only once isLoaded is
 * set. A list of files works the same way, but makes a new object for each path chosen.
 */
#include "api/net/file_reference.h"

#include "api/events/raise.h"
#include "api/net/file_reference.natives.h"
#include "api/net/url_request.h"
#include "foundation/file_system.h"
#include "foundation/player_globals.h"
#include "player/core/devices.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "security/navigation.h"
#include "vm2/classes/dates/date.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

PlayerVmCore& vmOf(const ScriptObject& object) {
    return PlayerVmCore::of(object.core());
}

// --- What must hold before an operation

// From version 10 on the user must have asked for what shows a dialog.
void requireDialogRights(PlayerToplevel& top, const char* operation) {
    // Callers below this version may open a dialog at any time; from it on, the current user
    // action must belong to the caller itself.
    constexpr int32_t kFirstStrictVersion = 10;
    SecurityContext& caller = top.currentSecurityContext();
    if (top.player().permissions.allowNetworkingMode == Permissions::kNoNetworking)
        top.throwSecurityError(AccessStatus::kNetworkingDisabled, operation, urlOf(caller), "");
    if (caller.version >= kFirstStrictVersion && !top.player().devices.currentAction().isFor(&caller))
        top.throwSecurityError(AccessStatus::kNeedsUserAction, operation, urlOf(caller), "");
}

// The caller picks the rule: mayUpload covers browsing, uploading and loading, mayDownload covers
// downloading and saving.
void requirePermission(PlayerToplevel& top, bool (*isAllowed)(const Player&, const SecurityContext&)) {
    if (!isAllowed(top.player(), top.currentSecurityContext()))
        top.throwSecurityError(ErrorId::kFileRequestProhibited);
}

// Takes the answer of the call that was to open the dialog, so it comes last, after all other
// checks.
void requireDialog(PlayerToplevel& top, bool opens) {
    if (!opens) top.throwIllegalOperationError(ErrorId::kBrowseInProgress);
}

// A missing or null property reads as an empty text, which readFilters takes as not given.
std::string textOf(PlayerToplevel& top, Atom object, String* name) {
    const Atom value = top.getPublicProperty(object, name);
    return value.isNullOrUndefined() ? "" : top.core().string(value)->toUTF8();
}

// No list means no filters. Each filter needs a description and an extension, and either all of
// them have a macType or none has: the first one decides. If the first has one and the second does
// not, an ArgumentError follows.
void readFilters(PlayerToplevel& top, ArrayObject* list, std::vector<FileFilter>* filters) {
    if (!list) return;
    bool haveTypes = false;
    for (uint32_t i = 0; i < list->length(); ++i) {
        const Atom filter = list->getUintProperty(i);
        if (!top.vm().isA(filter, FileFilterNatives::kClass))
            top.throwArgumentError(ErrorId::kFileFilterFormat);
        filters->push_back({textOf(top, filter, top.vm().name<"description">()),
                            textOf(top, filter, top.vm().name<"extension">())});
        const bool hasType = !textOf(top, filter, top.vm().name<"macType">()).empty();
        if (i == 0) haveTypes = hasType;
        if (filters->back().description.empty() || filters->back().extensions.empty() || hasType != haveTypes)
            top.throwArgumentError(ErrorId::kFileFilterFormat);
    }
}

// Where a request leads; its data become the file's variables.
void readRequest(PlayerToplevel& top, FileReferenceObject& file, URLRequestObject* request,
                 const char* operation, Url* url) {
    top.checkNullArgument(request, "request");
    top.checkNullArgument(request->url, "url");
    SecurityContext& caller = top.currentSecurityContext();
    // A relative address is resolved against the address of the caller, so the scheme can only be
    // tested after this.
    url->set(request->url->toUTF8().c_str(), &caller.url());
    if (url->scheme != Url::kWeb) top.throwIOError(ErrorId::kRemoteProtocol);
    // The status of the check is handed over as it is, and the code goes on past this line when
    // the status is no refusal.
    top.throwSecurityError(checkUrlNavigation(url->text.text(), caller, top.player(), NavigationKind::kData),
                           operation, urlOf(caller), url->text.text());
    if (top.vm().isA(request->data, ByteArrayObject::classId()))
        top.throwArgumentError(ErrorId::kPostDataByteArray);
    // Written only when all checks here have passed. Callers ask requireRest beforehand, so that
    // the variables of a running operation are not replaced.
    file.variables = request->data.get().isNullOrUndefined() ? "" : top.stringOf(request->data)->toUTF8();
}

}  // namespace

FileReferenceObject::FileReferenceObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype), FileReference(PlayerToplevel::of(this).player()) {
    captureCreationStack();
}

// Also called for its check alone: it throws as long as no file has been chosen.
const std::string& FileReferenceObject::chosenPath() const {
    if (path().empty()) PlayerToplevel::of(this).throwIllegalOperationError(ErrorId::kWrongCallSequence);
    return path();
}

void FileReferenceObject::requireRest() const {
    if (isBusy()) PlayerToplevel::of(this).throwIllegalOperationError(ErrorId::kFileOperationActive);
}

// The array must be there before load begins, because onLoaded writes into it. Clearing isLoaded
// hides it, and ends the view of any earlier data, until onComplete.
void FileReferenceObject::startLoad() {
    loaded = ByteArrayObject::make(PlayerToplevel::of(this));
    isLoaded = false;
    load();
}

// --- Events

void FileReferenceObject::onSelect() {
    dispatchEventOfType(*this, vmOf(*this).name<"select">());
}
void FileReferenceObject::onCancel() {
    dispatchEventOfType(*this, vmOf(*this).name<"cancel">());
}
void FileReferenceObject::onOpen() {
    dispatchEventOfType(*this, vmOf(*this).name<"open">());
}
void FileReferenceObject::onProgress(int64_t done, int64_t total) {
    dispatchProgressEvent(*this, vmOf(*this).name<"progress">(), done, total);
}
void FileReferenceObject::onComplete() {
    // Uploads, downloads and saves end here too. Only a load under way has an array with isLoaded
    // still false; data that scripts already have keep their position.
    if (loaded && !isLoaded) {
        loaded->position = 0;
        isLoaded = true;
    }
    dispatchEventOfType(*this, vmOf(*this).name<"complete">());
}
void FileReferenceObject::onReply(const std::string& text) {
    dispatchDataEvent(*this, vmOf(*this).name<"uploadCompleteData">(), text);
}
void FileReferenceObject::onHttpError(int32_t status) {
    // Taken before the first event, since a listener of that event may give the file another
    // target.
    const CharBuffer url = target().text;
    dispatchHTTPStatusEvent(*this, status);
    dispatchIOErrorEvent(*this, ErrorId::kFileIo, url.text());
}
void FileReferenceObject::onIOError(const char* url) {
    // Comes before the event: a listener may start a new load, and dropping afterwards would lose
    // the new array.
    dropPart();
    dispatchIOErrorEvent(*this, ErrorId::kFileIo, *url ? url : nullptr);
}
void FileReferenceObject::onRefused(SecurityContext& asking, const char* url, bool isUpload) {
    dispatchSecurityErrorEvent(*this, isUpload ? ErrorId::kSandboxUpload : ErrorId::kSandboxLoadData,
                               urlOf(asking), url);
}

// Throws away a load that has not been completed, but keeps complete data. A part left behind
// would be taken for complete data by the onComplete of a later upload.
void FileReferenceObject::dropPart() {
    if (!isLoaded) loaded = nullptr;
}

bool FileReferenceObject::onLoaded(std::span<const uint8_t> piece) {
    bool isWritten = false;
    enterScripts(vmOf(*this), nullptr, nullptr, [&] {
        loaded->write(piece);
        // Set last, so a write that does not come to its end answers false.
        isWritten = true;
    });
    return isWritten;
}

// --- FileReference

bool FileReferenceNatives::browse(NativeCall& call, FileReferenceObject* self, ArrayObject* filters) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requirePermission(top, FileReference::mayUpload);
    requireDialogRights(top, "FileReference.browse");
    self->requireRest();
    Unwound<std::vector<FileFilter>> read;
    readFilters(top, filters, &*read);
    // Opening the dialog is all that true stands for; the choice itself arrives later as a select
    // or cancel event.
    requireDialog(top, self->browseOne(top.currentSecurityContext(), std::move(*read)));
    return true;
}

void FileReferenceNatives::upload(NativeCall& call, FileReferenceObject* self, URLRequestObject* request,
                                  String* field, bool) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requirePermission(top, FileReference::mayUpload);
    top.checkNullArgument(field, "uploadDataFieldName");
    self->chosenPath();
    if (!self->isToBeRead()) top.throwIllegalOperationError(ErrorId::kWrongCallSequence);
    // Has to come before readRequest, which changes the variables of this object.
    self->requireRest();
    Unwound<Url> url;
    readRequest(top, *self, request, "FileReference.upload", &*url);
    self->upload(top.currentSecurityContext(), *url, field->toUTF8());
}

void FileReferenceNatives::download(NativeCall& call, FileReferenceObject* self, URLRequestObject* request,
                                    String* given) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requirePermission(top, FileReference::mayDownload);
    requireDialogRights(top, "FileReference.download");
    self->requireRest();
    Unwound<Url> url;
    readRequest(top, *self, request, "FileReference.download", &*url);
    // A missing or empty name falls back on one taken from the address. If that is empty as well,
    // the check below refuses it.
    Unwound<std::string> name(given && given->length() ? given->toUTF8()
                                                       : FileReference::nameFromUrl(url->text.text()));
    if (name->empty() || !FileReference::isValidName(*name))
        top.throwArgumentError(ErrorId::kFileNameProhibited);
    requireDialog(top, self->download(top.currentSecurityContext(), *url, *name));
}

void FileReferenceNatives::cancel(NativeCall&, FileReferenceObject* self) {
    self->cancel();
    // Data of an earlier load that was completed outlive the cancelling.
    self->dropPart();
}

// Needs a chosen file but opens no dialog, so the user's action is not asked for.
void FileReferenceNatives::load(NativeCall& call, FileReferenceObject* self) {
    requirePermission(PlayerToplevel::of(call), FileReference::mayUpload);
    self->chosenPath();
    if (!self->isToBeRead()) PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kWrongCallSequence);
    self->requireRest();
    self->startLoad();
}

void FileReferenceNatives::save(NativeCall& call, FileReferenceObject* self, Atom data, String* given) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requirePermission(top, FileReference::mayDownload);
    requireDialogRights(top, "FileReference.save");
    self->requireRest();
    if (data.isNullOrUndefined()) top.throwTypeError(ErrorId::kNullParameter, "data");
    // Unlike in download, no name is made up here: a missing one becomes an empty text, and
    // isValidName alone decides on it.
    Unwound<std::string> name(given ? given->toUTF8() : "");
    if (!FileReference::isValidName(*name)) top.throwArgumentError(ErrorId::kFileNameProhibited);
    Unwound<std::vector<uint8_t>> bytes;
    // A byte array is saved whole, wherever its position stands, and as it is now, because its
    // bytes are copied. Anything else is saved as its text in UTF-8.
    if (const auto* array = top.as<ByteArrayObject>(data, ByteArrayObject::classId())) {
        bytes->assign(array->bytes().begin(), array->bytes().end());
    } else {
        const std::string text = top.stringOf(data)->toUTF8();
        bytes->assign(text.begin(), text.end());
    }
    requireDialog(top, self->save(top.currentSecurityContext(), std::move(*bytes), *name));
}

ByteArrayObject* FileReferenceNatives::get_loadedData(NativeCall&, FileReferenceObject* self) {
    // Null while a load runs, so scripts never see a part of a file.
    return self->isLoaded ? self->loaded : nullptr;
}

String* FileReferenceNatives::get_name(NativeCall& call, FileReferenceObject* self) {
    self->chosenPath();
    return call.core.newString(self->name());
}

// Files have neither types nor creators here.
String* FileReferenceNatives::get_type(NativeCall&, FileReferenceObject* self) {
    self->chosenPath();
    return nullptr;
}
String* FileReferenceNatives::get_creator(NativeCall&, FileReferenceObject* self) {
    self->chosenPath();
    return nullptr;
}

uint32_t FileReferenceNatives::get_size(NativeCall& call, FileReferenceObject* self) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    int64_t size = 0;
    const char* const path = self->chosenPath().c_str();
    const bool isKnown = top.player().globals->files().getFileSize(PlatformPath(path), size);
    // The result has 32 bits, so a file of more than 4294967295 bytes is reported as an I/O error
    // and not with a size cut short.
    if (!isKnown || size > UINT32_MAX) top.throwIOError(ErrorId::kFileIo);
    return uint32_t(size);
}

// Both times are read from the file system at each call, and the flag picks one. A file that has
// gone since it was chosen gives an I/O error.
static DateObject* dateOf(NativeCall& call, FileReferenceObject& file, bool isCreation) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    double created = 0, modified = 0;
    const char* const path = file.chosenPath().c_str();
    if (!top.player().globals->files().getFileTimes(PlatformPath(path), created, modified))
        top.throwIOError(ErrorId::kFileIo);
    return DateObject::make(top, DateTime(isCreation ? created : modified));
}

DateObject* FileReferenceNatives::get_creationDate(NativeCall& call, FileReferenceObject* self) {
    return dateOf(call, *self, true);
}
DateObject* FileReferenceNatives::get_modificationDate(NativeCall& call, FileReferenceObject* self) {
    return dateOf(call, *self, false);
}

// --- FileReferenceList

FileReferenceListObject::FileReferenceListObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype), FileChooser(PlayerToplevel::of(this).player()) {}

// An empty list of paths means that the user cancelled. The files are all in the list before
// select is sent, so a listener finds it complete.
void FileReferenceListObject::onChosen(const Paths& paths) {
    enterScripts(vmOf(*this), nullptr, nullptr, [&] {
        PlayerToplevel& top = PlayerToplevel::of(this);
        for (const std::string& path : paths) {
            auto* const file = top.make<FileReferenceObject>(FileReferenceNatives::kClass);
            file->choose(path, true);
            files->push(file->atom());
        }
    });
    String* const type = paths.empty() ? vmOf(*this).name<"cancel">() : vmOf(*this).name<"select">();
    dispatchEventOfType(*this, type);
}

bool FileReferenceListNatives::browse(NativeCall& call, FileReferenceListObject* self, ArrayObject* filters) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requirePermission(top, FileReference::mayUpload);
    requireDialogRights(top, "FileReferenceList.browse");
    Unwound<std::vector<FileFilter>> read;
    readFilters(top, filters, &*read);
    requireDialog(top, self->browse(top.currentSecurityContext(), Choose::kFiles, std::move(*read)));
    // Made only once the dialog is open, so a refused call leaves the earlier list in place.
    // onChosen needs this list and must come after it.
    self->files = ArrayObject::make(top);
    return true;
}

ArrayObject* FileReferenceListNatives::get_fileList(NativeCall&, FileReferenceListObject* self) {
    return self->files;
}

}  // namespace ork2
