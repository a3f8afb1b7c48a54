#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

class DisplayObject;
struct FontCharacter;
class Movie;
class Player;

// What classic text asks of the second script machine; api/text/calls.cpp answers. A `field` has a script
// object of that machine. Scripts may run and do anything to it, but no error of theirs comes out. Texts are
// UTF-8.
namespace api_calls {

// --- The user's work
bool allowsTextInput(DisplayObject& field, std::string_view text);
void textChanged(DisplayObject& field);
void linkActivated(DisplayObject& field, std::string_view text);
std::optional<std::string> copyRichText(DisplayObject& field);        // of its selection
bool pasteRichText(DisplayObject& field, std::string_view richText);  // false: it is not readable

// --- Scrolling is noticed where no script may run, so its event waits. These two run none.
bool watchesScrolling(const DisplayObject& field);
void queueScrollEvent(DisplayObject& field);
void deliverScrollEvents(Player& player);

// --- Inline images. Each is made as a child of the field; null when that fails. `name` may be empty.
DisplayObject* imageFromClass(DisplayObject& field, std::string_view className, std::string_view name);
DisplayObject* imageFromUrl(DisplayObject& field, std::string_view url, std::string_view name,
                            bool checkPolicyFile);
DisplayObject* imageMask(DisplayObject& field);  // an empty shape

// One that scripts of the movie's security domain have registered, or null. No script runs.
FontCharacter* registeredFont(const Movie& movie, const char* name, uint8_t style);

}  // namespace api_calls
