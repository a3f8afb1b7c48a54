#pragma once

#include <cstdint>
#include <string>

#include "display/character_kind.h"
#include "foundation/geometry/rect.h"

struct BitmapSurface;
class DisplayObject;
struct DrawContext;
class Ork1Object;
class OutlineDrawing;
class Player;
class Raster;
class RenderPass;
class ShaderProgram;

// What a bitmap object shows.
struct ShownBitmap {
    enum Snapping { kNever = 0, kAlways = 1, kWhenUnscaled = 2 };

    BitmapSurface* surface = nullptr;
    bool smooth = false;
    Snapping snapping = kWhenUnscaled;  // to whole pixels
};

// What the second machine's object of a display object says about the mouse.
struct MouseRules {
    bool isButton = false;             // a button of that machine
    bool buttonMode = false;           // a clip that acts as one
    bool enabled = true;               // it may be the mouse's target itself
    bool children = true;              // what is in it may be
    DisplayObject* hitArea = nullptr;  // stands for its shapes; a button must have one

    static MouseRules of(const DisplayObject& object);  // as above without such an object
};

// What the display list asks of subsystems that build on it. Each owner fills in its members when it is
// installed. Null: nothing happens, movies play on without that.
struct DisplayHooks {
    using Notice = void (*)(DisplayObject& object);

    // --- Text fields, for objects that show an editable text
    Notice createTextField = nullptr;
    Notice layoutTextField = nullptr;
    Notice releaseTextField = nullptr;  // the object goes away, and with it the field's variable
    // A change of the field's object. `changed`, or null, says whether the text changes too.
    void (*textInvalidated)(DisplayObject& field, uint32_t changeFlags, uint8_t* changed) = nullptr;
    CharacterKindOps textField;  // how it is drawn and bounded
    void (*resizeTextField)(DisplayObject& field, bool width, double pixels) = nullptr;
    // What a field gives to the snapshot of its clip's texts. False: nothing.
    bool (*snapshotText)(DisplayObject& field, std::u16string* out) = nullptr;
    void (*forgetInlineObject)(DisplayObject& field, DisplayObject& child) = nullptr;  // of an HTML text

    // Draws a static text in fonts of the device. False: it is drawn with the movie's own glyphs.
    bool (*drawWithDeviceFonts)(DisplayObject& text, const DrawContext& context) = nullptr;
    // The same for its glyphs alone, with advanced anti-aliasing. False: they are drawn from their outlines.
    bool (*drawSmoothText)(DisplayObject& text, const DrawContext& context,
                           OutlineDrawing* drawing) = nullptr;

    Notice createVideoDecoder = nullptr;
    Notice createPerspective = nullptr;  // for the root clip of a loaded movie

    // --- Pictures: the bitmap of a script that an object shows
    void (*scriptBitmap)(const DisplayObject& object, ShownBitmap* out) = nullptr;
    // Which of its pixels are new, once; they then count as shown. False: it has none.
    bool (*takeChangedPixels)(DisplayObject& object, Rect* pixels) = nullptr;
    // Puts them straight into the target of a pass, from that pixel on. False: not this time.
    bool (*blitScriptBitmap)(DisplayObject& object, Raster& raster, Point corner) = nullptr;
    const ShaderProgram* (*blendShader)(const DisplayObject& object) = nullptr;

    // --- First script machine: whether the running code may read the object. Null: it may
    bool (*mayUseObject)(Player& player, Ork1Object& object) = nullptr;

    // --- Second script machine
    Notice initOrk2Object = nullptr;     // makes the script object of a new display object, now or later
    Notice removedFromParent = nullptr;  // its events; scripts run
    Notice addedToParent = nullptr;      // the same
    Notice movedInSpace = nullptr;       // an object with a place in space has another parent
    Notice forgetName = nullptr;         // the parent's script object no longer names it
    Notice releaseOrk2Object = nullptr;  // the object goes away, its script object stays without it
    void (*nestedRemoval)(Player& player) = nullptr;  // raises the error for it
    void (*mouseRules)(const DisplayObject& object, MouseRules* out) = nullptr;
    // Puts the object for a ButtonState into the button, in place of what is there.
    void (*showOrk2ButtonState)(DisplayObject& button, int state) = nullptr;

    // --- Debugger: clips and texts that come and go
    Notice objectAdded = nullptr;
    Notice objectRemoved = nullptr;
};
extern DisplayHooks displayHooks;
