#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "net/amf/value_tree.h"

// The members in the data of a stored object, whichever script machine has written them. So what one player,
// window or machine has not changed, or cannot read, stays as another has saved it.

struct StoredMember {
    std::string name;
    const AmfValue* value;
    uint8_t state;
};

class StoredMembers {
  public:
    explicit StoredMembers(std::span<const uint8_t> data);  // which must outlive it
    StoredMembers(const StoredMembers&) = delete;

    const StoredMember* find(const std::string& name) const;
    std::span<const AmfValue* const> objects() const { return reader_.objects(); }  // by their numbers

    const AmfDataForm form;
    bool isAmf3() const { return form >= AmfDataForm::kAmf3; }
    bool isWhole = false;  // nothing of the data could not be read
    std::vector<StoredMember> all;

  private:
    AmfValue holder_;
    AmfTreeReader reader_;
    std::unordered_map<std::string, size_t> places_;  // in `all`
};

// Null: the member is not there. `standIns` gets what is in `a` for that which is in `b`, if they are the
// same.
bool isSameValue(const StoredMember* a, const StoredMember* b, AmfStandIns* standIns = nullptr);

AmfDataForm formOfData(std::span<const uint8_t> data);

// As data of a stored object. Nothing: they cannot be written. `objects` gets those that were, by their
// numbers.
std::optional<std::vector<uint8_t>> storedData(const std::vector<StoredMember>& members, bool isAmf3,
                                               std::vector<const AmfValue*>* objects = nullptr,
                                               const AmfStandIns* standIns = nullptr);
