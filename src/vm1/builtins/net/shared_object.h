#pragma once

#include "memory/word.h"
#include "security/storage/shared_object.h"
#include "security/storage/stored_original.h"
#include "vm1/object/ork1_object.h"

class Ork1AmfReader;
class Ork1AmfWriter;

// A stored object as the first machine has it: the script object's member "data" holds the values.
//
// It is written with its owner's rights, whoever has put the values there (Ork1AmfWriter).
class Ork1SharedObject final : public SharedObject {
  public:
    Ork1SharedObject(Ork1Object& object, SecurityContext& owner);

    void showIn(Ork1Object& object);
    Ork1Object& data() const { return *data_; }
    Ork1Object* scriptObject() const override { return object_.get(); }
    void sendStatus(const Status& status) override;

    // Of an object at a server: what scripts do to the data themselves. A deleted member stays, without a
    // value and hidden, until the server has confirmed it.
    void noteChange(Ork1Atom name);
    bool isChange(Ork1Atom name, Ork1Atom value) const;  // to store that

    // --- shared_object_sync.cpp
    void noteChangedObjects() override;
    std::vector<uint8_t> writeChanges() override;
    void takeFromServer(const std::string& name, std::span<const uint8_t> value, const char* code) override;
    void confirmChange(const std::string& name) override;
    bool removeFromServer(const std::string& name) override;
    void clearFromServer() override;
    void callHandler(const ClientCall& call) override;
    void tellSync(bool mustNotify) override;

  private:
    GCRefCounted* dataObject() const override { return data_; }
    void showData();
    void detach() override;
    std::optional<Image> encode() override;
    void createData() override;
    std::optional<uint32_t> readData(std::span<const uint8_t> data,
                                     std::optional<uint32_t> missingFrom) override;
    void removeMember(const std::string& name) override;

    void remember(std::unique_ptr<StoredOriginal> original, const Ork1AmfReader& reader);
    std::vector<uint8_t> asStored(const Ork1AmfWriter& writer);

    void addSyncInfo(const char* code, const std::string* name, Ork1Atom oldValue = Ork1Atom::undefined(),
                     bool hasOldValue = false);
    void storeQuietly(Ork1Atom name, Ork1Atom value);
    bool deleteQuietly(Ork1Atom name);

    HiddenRef<Ork1Object> object_;
    Member<Ork1Object> data_;
    Member<Ork1Object> syncList_;  // for the next "onSync"; null: nothing
    std::unordered_map<std::string, std::vector<uint8_t>> objectEncodings_;  // as last seen, by member

    std::unique_ptr<StoredOriginal> original_;           // of data that this machine cannot say whole
    CollectedList<Member<Ork1Object>> originalObjects_;  // that it knows
};

// Null: the value is none.
Ork1SharedObject* sharedObjectOf(Ork1Atom value);

// For kSharedDataObject, in the place of an ordinary store or deletion.
void storeSharedMember(Ork1Object& data, Ork1Atom name, Ork1Atom value);
void deleteSharedMember(Ork1Object& data, Ork1Atom name);
