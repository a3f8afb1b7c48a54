#pragma once

#include <string>

namespace host {

// What a browser is started with for `openUrl`. Browsers take no request body from outside, so with one for a
// web server this is a page that submits it, in a new folder below `parent` for the user alone: `folder`,
// which stays until somebody removes it. Empty: `url` has no scheme, and might be taken for an option or a
// path; or no page can post this body, or be written.
std::string browserAddress(const char* url, const std::string& body, const std::string& type,
                           const std::string& parent, std::string* folder);

}  // namespace host
