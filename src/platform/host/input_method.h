#pragma once

#include <string>

// Input methods, which compose characters of several keys. Main thread only.
namespace host {

bool hasInputMethod();  // one beyond dead keys is set up

// For all windows of the program. Off: keys reach the movie untouched.
void useInputMethod(bool on);
bool usesInputMethod();

// Ends what is being composed for that field of a WritingPlace, and hands it over. Empty: nothing is. To be
// called before a field loses the keyboard.
std::string takeComposed(const void* field);

}  // namespace host
