/*
 * Walks through the encoded values of a server's answer and picks out a few numbers and texts.
 * scanSecondValue() runs one ValueScanner twice over the same bytes: the first scan drops what it
 * finds and serves to get past the first value, the second passes members to the callback of
 * readServerStatus() or readNumberResult(). A value whose length the scanner can't tell makes it
 * use up all the input, which ends the scan; results then keep their defaults or what was found
 * before.
 */
#include "net/streaming/server_status.h"

#include <vector>

#include "net/amf/stream.h"

namespace {

// Reads one value after the other. Of objects it shows the numbers and texts that are their own members.
class ValueScanner {
  public:
    explicit ValueScanner(std::span<const uint8_t> values) : in_(values) {}

    template <class Member>
    void scan(const Member& onMember) {
        int depth = 0;
        // One round reads one value or closes one object, so nesting costs no recursion. A plain
        // value ends the loop after one round, as depth stays 0. Cut-off data ends it through
        // failed() or remaining().
        do {
            std::string_view name;
            if (depth) {
                name = in_.readString();
                // An empty name alone does not close an object; the end marker has to follow it.
                if (name.empty() && peek() == Amf0Marker::kObjectEnd) {
                    in_.skip(1);
                    --depth;
                    continue;
                }
            }
            const Amf0Marker marker = in_.readMarker();
            if (marker == Amf0Marker::kSwitchToAmf3) {
                // Inside an object such a value is read just to get past it.
                depth ? scanAmf3([](auto...) {}) : scanAmf3(onMember);
            } else if (marker == Amf0Marker::kObject || marker == Amf0Marker::kEcmaArray ||
                       marker == Amf0Marker::kTypedObject) {
                if (marker == Amf0Marker::kTypedObject) in_.readString();
                // The four bytes are the array's count. It isn't needed, since the array ends with
                // the same marker as an object.
                if (marker == Amf0Marker::kEcmaArray) in_.skip(4);
                ++depth;
            } else {
                // Members of inner objects are passed without a name, so an inner "code" is not
                // taken for that of the status.
                scanSimple(marker, depth == 1 ? name : std::string_view(), onMember);
            }
        } while (depth && !in_.failed() && in_.remaining());
    }

    bool atEnd() const { return !in_.remaining(); }

  private:
    // Reads from a copy, so in_ does not move.
    Amf0Marker peek() const { return Amf0Marker(AmfDataReader(in_).readU8()); }

    template <class Member>
    void scanSimple(Amf0Marker marker, std::string_view name, const Member& onMember) {
        switch (marker) {
            case Amf0Marker::kNumber:
                return onMember(name, std::string_view(), in_.readDouble());
            case Amf0Marker::kString:
                return onMember(name, in_.readString(), 0.0);
            case Amf0Marker::kLongString:
            case Amf0Marker::kXmlDocument:
                return void(in_.readLongString());
            case Amf0Marker::kBoolean:
                return in_.skip(1);
            case Amf0Marker::kReference:
                return in_.skip(2);
            case Amf0Marker::kDate:
                // Eight bytes of time and two of time zone.
                return in_.skip(10);
            case Amf0Marker::kNull:
            case Amf0Marker::kUndefined:
            case Amf0Marker::kUnsupported:
                return;
            default:
                // The length of such a value isn't known here, so nothing behind it could be
                // found.
                return giveUp();
        }
    }

    // One value; of an object all members up to the first that is itself no number, text or constant.
    template <class Member>
    void scanAmf3(const Member& onMember) {
        enum { kConstants = 3, kInteger = 4, kDouble = 5, kString = 6, kObject = 10 };
        enum { kIsNew = 1, kHasOwnTraits = 2, kIsExternal = 4, kIsDynamic = 8 };
        constexpr int kTraitsShift = 4;
        auto readSimple = [&](std::string_view name) {
            const uint8_t marker = in_.readU8();
            if (marker == kInteger) {
                // The integer has 29 bits with its sign in the highest. Shifting up and down by 3
                // spreads the sign: 0x1FFFFFFF becomes -1.
                onMember(name, std::string_view(), double(int32_t(in_.readU29() << 3) >> 3));
            } else if (marker == kDouble) {
                onMember(name, std::string_view(), in_.readDouble());
            } else if (marker == kString) {
                onMember(name, readAmf3Text(), 0.0);
            } else if (marker > kConstants) {
                giveUp();
            }
        };
        if (AmfDataReader(in_).readU8() != kObject) return readSimple({});
        in_.skip(1);
        const uint32_t traits = in_.readU29();
        // An object or traits given by reference can't be looked up, as no table of them is kept,
        // and an external object has a form of its own. The word 0x23 passes: new, with its own
        // traits, not dynamic, and 2 names.
        if (!(traits & kIsNew) || !(traits & kHasOwnTraits) || traits & kIsExternal) return giveUp();
        readAmf3Text();  // the class
        std::vector<std::string_view> names;
        for (uint32_t left = traits >> kTraitsShift; left && in_.remaining(); --left)
            names.push_back(readAmf3Text());
        // All names come first, then the values in the same order.
        for (const std::string_view name : names) readSimple(name);
        // Dynamic members follow as pairs of name and value until an empty name.
        while (traits & kIsDynamic && in_.remaining()) {
            const std::string_view name = readAmf3Text();
            if (name.empty()) return;
            readSimple(name);
        }
    }

    std::string_view readAmf3Text() {
        const uint32_t word = in_.readU29(), number = word >> 1;
        // The lowest bit tells a text from a reference: 7 is followed by 3 bytes of text, 2 means
        // texts_[1]. An unknown index gives an empty text.
        if (!(word & 1)) return number < texts_.size() ? texts_[number] : std::string_view();
        const std::string_view text = asText(in_.readBytes(number));
        // Empty texts are never referred to, so storing one would shift the later indices.
        if (!text.empty()) texts_.push_back(text);
        return text;
    }

    void giveUp() { in_.readRest(); }

    AmfDataReader in_;
    std::vector<std::string_view> texts_;
};

template <class Member>
void scanSecondValue(std::span<const uint8_t> values, const Member& onMember) {
    ValueScanner scanner(values);
    scanner.scan([](auto...) {});
    // Without a second value the callback is never called and the caller's defaults stand.
    if (!scanner.atEnd()) scanner.scan(onMember);
}

}  // namespace

ServerStatus readServerStatus(std::span<const uint8_t> values) {
    ServerStatus status;
    scanSecondValue(values, [&](std::string_view name, std::string_view text, double number) {
        // A member of the wrong kind counts as empty: a numeric "code" gives "", a textual
        // "objectEncoding" gives 0. Of duplicates the last counts.
        if (name == "code") status.code = text;
        if (name == "level") status.level = text;
        if (name == "objectEncoding") status.objectEncoding = number;
    });
    return status;
}

double readNumberResult(std::span<const uint8_t> values) {
    double result = 0;
    scanSecondValue(values, [&](std::string_view name, std::string_view, double number) {
        if (name.empty()) result = number;
    });
    return result;
}
