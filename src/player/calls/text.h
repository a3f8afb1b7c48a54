#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "player/core/player.h"
#include "player/core/url_request.h"

class DisplayObject;
struct DrawContext;
class OutlineDrawing;

// What the stage asks of classic text; text/classic/calls.cpp and editing/calls.cpp answer. A `field` is an
// object that shows an editable text. Positions are in window pixels.
namespace text_calls {

// --- Life and size
void createField(DisplayObject& field);
void layOut(DisplayObject& field);        // shows its variable, which may run a script
void releaseField(DisplayObject& field);  // the object goes away, and with it the field's variable
void invalidated(DisplayObject& field);   // its object has changed
// For the walk before a picture: whether the field shows what it did in the last one, though a script has set
// its text or formats.
bool takeSameText(DisplayObject& field);
void resize(DisplayObject& field, bool width, double pixels);
// They may stand out of the field's box, which is in twips.
Rect areaOfLetters(DisplayObject& field, const Rect& box);
void forgetInlineObject(DisplayObject& field, DisplayObject& child);  // of an HTML text
// What a field gives to the snapshot of its clip's texts. False: nothing.
bool snapshot(DisplayObject& field, std::u16string* out);
void makeRoomForImages(Player& player);  // in texts whose images have come; no script runs
void announceImages(Player& player);     // to scripts, which run
void updateBoundFields(Player& player);  // to the values of their variables, where these tell of changes
void updateAllFields(Player& player);    // to the others, too, which may run scripts

// --- Static texts
// Draws one in fonts of the device. False: it is drawn with the movie's own glyphs.
bool drawWithDeviceFonts(DisplayObject& text, const DrawContext& context);
// Draws its glyphs with advanced anti-aliasing. False: they are drawn from their outlines.
bool drawSmooth(DisplayObject& text, const DrawContext& context, OutlineDrawing* drawing);

// --- The user's work
enum class Mouse { kPress, kMove, kRelease };
void mouse(DisplayObject& field, Mouse event, Point pixels);
void scrollSelection(DisplayObject& field);  // once a frame while the button is held
void showLinkUnderMouse(Player& player);     // in all text fields, after each mouse event
void wheel(DisplayObject& field, int32_t delta);
bool key(DisplayObject& field, const KeyEvent& event);  // true: it used the key; scripts hear of it later
void focus(DisplayObject& field, bool gained, Player::FocusReason reason);
void placeCaret(DisplayObject& field, Point pixels);
void blinkCaret(DisplayObject& field, bool show);  // show: now, else the other way round
bool isSelectable(DisplayObject& field);
bool isInput(DisplayObject& field);  // else Tab passes it over
bool isPassword(DisplayObject& field);
bool isLabel(const DisplayObject* object);  // nobody can type into it, so it keeps no keys from others
struct CaretPlace {
    Rect caret;   // as high as its line
    Rect behind;  // what is shown of the line from there on
};
CaretPlace caretPlace(DisplayObject& field);
bool isOverLink(DisplayObject& field, Point pixels);
// Opens the page of the link there in a new window. Null: there is none, or it leads to no page.
std::unique_ptr<UrlRequest> linkAt(DisplayObject& field, Point pixels);
// Bits 1 to 5: cut, copy, paste, clear and select all are possible.
uint32_t editMenuState(DisplayObject& field);

// Around a seek: a field that is made anew gets the focus and the selection of the old one.
void beforeSeek(Player& player);
void afterSeek(Player& player);

}  // namespace text_calls
