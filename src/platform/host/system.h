#pragma once

#include <string>

// The user's desktop. Any thread.
namespace host {

std::string language();  // of the user: "en", "de", "zh-CN", "zh-TW" and so on

}  // namespace host
