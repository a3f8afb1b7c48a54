#pragma once

#include <string>
#include <vector>

// What registries and alphabets say about the names of hosts.
namespace host {

// Is it a name like "co.uk", below which strangers have their sites? In lower case.
bool isPublicSuffix(const std::string& name);

// For the user's eyes: in small letters, and a name that mixes alphabets, or whose letters look like those of
// another name, in its "xn--" form.
std::string shownSiteName(const std::string& name);

// The same, then shorter and shorter for narrow places. Whole parts go first, from the front: the end tells
// whose site it is, but "notmybank.com" is not "mybank.com". What its owner has registered then loses its
// middle.
std::vector<std::string> siteNamesToFit(const std::string& name);

}  // namespace host
