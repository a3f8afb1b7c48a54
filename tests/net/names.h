#pragma once

#include <string>

// From now on the system's look-up of this name, or of "name:port", gives these addresses, in their order and
// with blanks between them, after a while.
void leadName(const std::string& name, const std::string& addresses = "127.0.0.1", int milliseconds = 0);
