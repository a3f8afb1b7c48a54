#pragma once

#include <string>

namespace host {

// This process's own folder, made at the first call and removed with everything in it when the program ends.
// Empty when it cannot be made.
const std::string& temporaryFolder();

}  // namespace host
