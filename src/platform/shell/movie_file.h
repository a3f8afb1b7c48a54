#pragma once

#include <string>

// Why the file at that path cannot be played, as a sentence; empty: it may be a movie. What lies behind its
// first bytes is not looked at.
std::string problemOfFile(const std::string& path);
