// Files that the user chooses for a script.
#pragma once

#include "api/events/dispatcher.h"
#include "api/utils/byte_array.h"
#include "net/io/file_reference.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {

class FileReferenceObject final : public EventDispatcherObject, public FileReference {
  public:
    FileReferenceObject(VTable* vtable, ScriptObject* prototype);

    const std::string& chosenPath() const;  // IllegalOperationError 2037 when nothing is chosen
    void requireRest() const;               // IllegalOperationError 2174 while it is busy
    void startLoad();
    void dropPart();  // of a file that has not been loaded whole

    Member<ByteArrayObject> loaded;
    bool isLoaded = false;

  private:
    const void* scriptObject() const override { return this; }

    void onSelect() override;
    void onCancel() override;
    void onOpen() override;
    void onProgress(int64_t done, int64_t total) override;
    void onComplete() override;
    void onReply(const std::string& text) override;
    void onHttpError(int32_t status) override;
    void onIOError(const char* url) override;
    void onRefused(SecurityContext& asking, const char* url, bool isUpload) override;
    bool onLoaded(std::span<const uint8_t> piece) override;
};

class FileReferenceListObject final : public EventDispatcherObject, public FileChooser {
  public:
    FileReferenceListObject(VTable* vtable, ScriptObject* prototype);

    Member<ArrayObject> files;

  private:
    const void* scriptObject() const override { return this; }
    void onChosen(const Paths& paths) override;
};

}  // namespace ork2
