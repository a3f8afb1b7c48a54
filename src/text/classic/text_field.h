#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "display/display_object.h"
#include "foundation/clock.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "memory/collected_list.h"
#include "memory/member.h"
#include "security/context.h"
#include "text/classic/lines/line_totals.h"
#include "text/classic/text_content.h"
#include "text/classic/text_image.h"

class Movie;
class Player;
struct ScriptTextFormat;

// A field's handle on a style sheet of either script machine. Collected.
class TextStyleSheetRef : public GCFinalizable {
  public:
    virtual const ScriptTextFormat* getStyle(const char* selector) = 0;  // null: it has none
};

// How a field is drawn, apart from its text, its formats and its images. All of it tells whether the last
// picture still holds: what is drawn and lies elsewhere would not show when scripts change it. It has no gaps
// between its members, so a switch is one of the `flags`.
struct FieldLooks {
    enum AutoSize { kFixedSize = 0, kSizeFromLeft = 1, kSizeFromCenter = 2, kSizeFromRight = 3 };

    Rect bounds{0, 0, 0, 0};  // twips
    uint32_t flags = 0;       // see TextField::Flag
    uint32_t borderColor = 0xFF000000, backgroundColor = 0xFFFFFFFF;
    AutoSize autoSize = kFixedSize;
    int32_t scroll = 0;                            // the first line that is shown
    int32_t hscroll = 0;                           // layout units
    int32_t selectionStart = 0, selectionEnd = 0;  // the anchor, and where the caret is
};

// The state of one classic text field. What is done with it stands beside it, a topic in each file: reflow.h
// keeps the lines right, line_geometry.h says where they are, field_drawing.h shows them, and so on.
//
// Collected; its display object holds it. A field that only measures has none.
//
// Layout units: with embedded fonts the field is laid out in its own twips, with the device's fonts in pixels
// of its movie. Whatever size it is shown in, its lines stay the same: only painting, and looking for what
// lies under the mouse, know where it is. The layout holds only after validateLayout().
class TextField final : public GCFinalizable, public TextContent, public FieldLooks {
  public:
    // The low 16 bits are those of the definition.
    enum Flag : uint32_t {
        kHasFont = 0x1,
        kHasMaxLength = 0x2,
        kHasTextColor = 0x4,
        kReadOnly = 0x8,
        kPassword = 0x10,
        kMultiline = 0x20,
        kWordWrap = 0x40,
        kHasText = 0x80,
        kUseOutlines = 0x100,  // embedded fonts
        kHtml = 0x200,
        kWasStatic = 0x400,
        kBorder = 0x800,
        kNoSelect = 0x1000,
        kHasLayout = 0x2000,
        kAutoSize = 0x4000,
        kHasFontClass = 0x8000,
        kHScrollAllowed = 0x80000,  // a script has scrolled it sideways
        kUseRichTextClipboard = 0x100000,
        kBackground = 0x200000,
    };

    static constexpr int32_t kGutter = 40;  // twips between `bounds` and the text

    explicit TextField(DisplayObject& object);  // as its character defines it; still without text
    TextField(Movie& movie, const TextFormatRecord& format);  // to measure with
    ~TextField() override;

    static TextField* of(const DisplayObject& object) {  // null: it has none
        return static_cast<TextField*>(object.ext->textField.get());
    }

    bool hasFlag(Flag flag) const { return flags & flag; }
    void setFlag(Flag flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
    bool isEditable() const { return !hasFlag(kReadOnly) && !styleSheet; }
    int movieVersion() const { return movieVersion_; }
    Movie* movie() const;  // that defines it; null without a display object

    // Its display object, when the second script machine has an object for that; else null.
    DisplayObject* ork2Field() const {
        return displayObject && displayObject->ork2Object() ? displayObject.get() : nullptr;
    }
    void announceChange();  // by the user or by a loaded image, to the scripts of its machine

    void invalidateExtent(int32_t firstLine = 0);  // the text has changed from there on
    void invalidateMetrics();                      // the fonts have, too
    void setAutoSize(AutoSize mode);

    Player& player;
    Member<DisplayObject> displayObject;  // null: it measures, or its object is gone
    bool changed = false;                 // text, selection or scrolling, since it was last drawn
    // Of the text and looks that the last picture shows; 0: unknown. Whoever walks through the tree for a
    // picture elsewhere puts it back.
    uint64_t shownText = 0;

    // --- Place and layout
    bool boundsChanged = true;                 // since the last layout
    bool tellsRoom = false;                    // that another field needs for the text
    Rect textRect{0, 0, 0, 0};                 // layout units
    Matrix deviceMatrix, inverseDeviceMatrix;  // from twips to layout pixels, and back; for device fonts
    uint32_t laidOutFlags = 0;                 // kWordWrap and kUseOutlines as the lines have them
    bool lettersFitted = false;                // as the lines have them; see aa/fitted_advance.h
    // The lines are just those that setting the text has given: paragraphs that the next text begins with
    // keep theirs.
    bool isAsSet = false;
    bool autoSizeValid = false;
    // The sides that it had, and where its object was, before it has sized itself. 0 wide: it has not.
    struct {
        int32_t xmin = 0, width = 0, tx = 0;
        bool isNarrow = false;  // since then, around no text
    } givenSides;
    LineTotals<int32_t> widths, margins;
    LineTotals<double> heights;
    // Of the shown lines, where the text was scrolled to; -1: stale. Every frame in which the field moves
    // asks for them.
    struct {
        int32_t scroll = -1;
        LetterReach reach{};
    } cachedReach;
    struct {
        int32_t scroll = -1, hscroll = 0;
        bool onLeft = false, onRight = false;
    } cachedCuts;  // where lines go on beyond the text's area
    // Whether any of its letters runs left, once hasBulletAtRight() has looked for one.
    mutable std::optional<bool> hasLeftward;

    // --- Scrolling
    bool mouseWheelEnabled = true;
    struct ScrollState {
        int32_t scroll = 0, maxScroll = 0, hscroll = 0, maxHScroll = 0;

        bool operator==(const ScrollState&) const = default;
    } reported;  // to scripts

    // --- Inline images
    Member<TextImage> images;
    struct ImageMargins {
        int32_t left = 0, right = 0;  // twips
    };
    std::vector<ImageMargins> imageMargins;               // by line; those behind the last have none
    int32_t imageCharsBefore = 0, imageHeightBefore = 0;  // of the lines that a layout has finished
    Member<TextImage> openImages;                         // the first of those that have not ended above them
    int32_t newImages = 0;                                // of which scripts have not heard
    bool imagesCame = false;                              // since the last layout, and need room

    // --- Selection and caret
    bool caretEndsLine = false;  // it stands behind a wrapped line, not before what follows in the next one
    int32_t savedSelectionStart = 0, savedSelectionEnd = 0;  // for when the focus comes back
    bool alwaysShowSelection = false;
    bool caretOn = false;  // the phase of its blinking
    bool overwriteMode = false;
    bool formatFromSelection = false;  // `defaultFormat` is that of the text at the caret
    // The letter that it waits to be taken from, where the user has clicked but cannot type; -1: none. A
    // script that has set a format since has decided: then no letter changes it any more.
    static constexpr int32_t kFormatDecided = INT32_MAX;
    int32_t formatSource = -1;

    // --- Mouse
    bool mouseSelecting = false;
    FloatPoint lastMouse;  // while it selects; layout units
    Point lastClick;       // pixels of the window
    Moment lastClickTime, lastAutoScrollTime;
    int32_t clickCount = 0;  // in quick succession

    // --- Input
    int32_t maxChars = 0;                 // 0: no limit
    std::optional<std::string> restrict;  // the characters that may be typed

    // --- Where its text comes from
    std::optional<std::string> initialText;
    std::string variableName;                            // as the definition has it
    std::string boundVariablePath;                       // empty: it is bound to none
    Member<SecurityContext> variableChooser;             // the script that has named it; null: the definition
    AtomMember1 variableValue = Ork1Atom::undefined();   // as it was last stored
    bool variableChanged = false;                        // and is not shown yet
    bool isWritten = false;                              // by the user or a script, not by its variable
    CollectedList<Member<SecurityContext>> linkWriters;  // other movies; see LinkWriters
    struct {
        AtomMember1 text = Ork1Atom::undefined();  // as a script of the first machine has read it last
        uint32_t edit = 0;                         // the editCount() for which it holds
    } readText;
    bool condenseWhite = false;
    bool insideHtmlReader = false;

    // --- Style sheet
    Member<TextStyleSheetRef> styleSheet;
    std::optional<std::string> styledSourceText;  // the HTML last given while there was one
    enum LinkStyle { kNoLinkStyle = 0, kHoverStyle = 1, kActiveStyle = 2 } linkStyleState = kNoLinkStyle;
    int32_t linkStyleStart = -1, linkStyleEnd = -1;

  private:
    void setLayoutMatrices();

    const int movieVersion_;
};
