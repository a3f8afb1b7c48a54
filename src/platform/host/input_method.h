#pragma once

// Input methods, which compose characters of several keys. Main thread only.
namespace host {

bool hasInputMethod();  // one beyond dead keys is set up

// For all windows of the program. Off: keys reach the movie untouched.
void useInputMethod(bool on);
bool usesInputMethod();

}  // namespace host
