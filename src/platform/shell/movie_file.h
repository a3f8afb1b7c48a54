#pragma once

#include <string>

class PlatformFileSystem;

// Why the file at that path cannot be played, as a sentence; empty: it may be a movie. What lies behind its
// first bytes is not looked at.
std::string problemOfFile(const std::string& path);

// What a pipe gives can be read only once, and movies are played from files. So this waits for its end and
// returns the path of a copy, which the file system's temporary folder keeps; empty: it is no pipe.
std::string copyOfPipe(const std::string& path, PlatformFileSystem& files);
