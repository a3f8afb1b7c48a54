#pragma once

#include <string>

namespace host {

// What a browser is started with for `openUrl`. Browsers take no request body from outside, so with a form
// for a web server this is a new page in the temporary folder that submits it. Empty: `url` has no scheme,
// and might be taken for an option or a path; or the page cannot be written.
std::string browserAddress(const char* url, const char* form);

}  // namespace host
