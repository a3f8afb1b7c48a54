#pragma once

#include <cstdint>
#include <map>
#include <string>

class SecurityContext;
class TextField;
struct TextFormatRecord;

// Whose scripts have written the links of a field: by a user's click these call only what their writer could
// call himself. A format has his number beside the address.
//
// Scripts read what a text has and write it back with a change. They are not the writers of those links by
// that: a link whose address the text has already stays its writer's.
class LinkWriters {
  public:
    enum : uint32_t {
        kUnknown = 0,  // whoever can write the field's variable or its style sheet
        kMovie = 1,    // the field's own
        kFirstOther = 2,
    };

    LinkWriters() = default;                         // of links that nobody is known for
    LinkWriters(TextField& field, uint32_t writer);  // of those that he writes in place of what is there
    static LinkWriters ofRunningScript(TextField& field);

    uint32_t of(const std::string& url) const;

  private:
    void addEarlier(const TextField& field, const TextFormatRecord& format);

    uint32_t writer_ = kUnknown;
    std::map<std::string, uint32_t> earlier_;  // by address, also by what that is once it is read back
};

SecurityContext* rightsOfLink(const TextField& field, uint32_t writer);
