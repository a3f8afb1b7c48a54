#pragma once

#include <string>

// What registries and alphabets say about the names of hosts.
namespace host {

// Is it a name like "co.uk", below which strangers have their sites? In lower case.
bool isPublicSuffix(const std::string& name);

// For the user's eyes: a name that mixes alphabets, or whose letters look like those of another name, in its
// "xn--" form.
std::string shownSiteName(const std::string& name);

}  // namespace host
