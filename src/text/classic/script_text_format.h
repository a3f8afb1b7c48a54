#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class LinkWriters;
struct ParagraphFormat;
class TextField;
struct TextFormatRecord;

// Character and paragraph formats as scripts and style sheets see them: in points and pixels, and each
// property may be unset. Applying it changes only what is set. A plain value.
struct ScriptTextFormat {
    enum Display { kBlock = 0, kInline = 1, kHidden = 2 };

    std::optional<std::u16string> font, url, target;
    std::optional<int32_t> size;
    std::optional<uint32_t> color;
    std::optional<bool> bold, italic, underline, kerning;
    std::optional<double> letterSpacing;

    std::optional<int32_t> align;  // a ParagraphFormat::Align
    std::optional<int32_t> leftMargin, rightMargin, indent, blockIndent, leading;
    std::optional<bool> bullet;
    std::optional<std::vector<int32_t>> tabStops;

    Display display = kBlock;  // of an element that a style sheet gives this format

    // With all properties set.
    static ScriptTextFormat of(const TextFormatRecord& record, const ParagraphFormat& paragraph,
                               int movieVersion);

    void setFontFromChars(std::u16string_view name);  // up to the first character that no font name has
    void setAlignFromName(const char* name);          // an unknown one changes nothing
    void keepCommon(const ScriptTextFormat& other);   // what differs becomes unset

    // `links`: null: nobody is known to have written its link.
    void applyToRecord(TextFormatRecord* record, int movieVersion, const LinkWriters* links = nullptr) const;
    void applyToParagraphFormat(ParagraphFormat* paragraph) const;
};

inline constexpr const char* kAlignNames[] = {"left", "right", "center", "justify"};
inline constexpr const char* kDisplayNames[] = {"block", "inline", "none"};
constexpr int32_t kMostTabStops = 0x10000;  // the length of an array may claim anything

int32_t roundedForFormat(double number);  // a size or a length, from version 8 on
int32_t alignByName(const char* name);    // whatever the case; -1: it is none

int32_t storedFontSize(int64_t twips);  // for TextFormatRecord::size: from 1 to 127 points
int32_t twipsOfPixels(int32_t pixels);

// Ranges are clamped to the text.
ScriptTextFormat getTextFormatOfRange(const TextField& field, int32_t begin, int32_t end);  // what all share
// True: some of it had another one.
bool setTextFormatOfRange(TextField& field, const ScriptTextFormat& format, int32_t begin, int32_t end,
                          const LinkWriters* links = nullptr);

ScriptTextFormat getNewTextFormat(const TextField& field);
void setNewTextFormat(TextField& field, const ScriptTextFormat& format, const LinkWriters* links = nullptr);
