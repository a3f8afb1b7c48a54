#pragma once

#include <span>
#include <string>
#include <utility>
#include <vector>

class LoadRequest;
class UrlRequest;

// The fields of a request: those that the player sends, and those that scripts may add.

bool isAllowedRequestHeader(const std::string& name);
bool isAllowedHeaderValue(const std::string& value);

// The header text (http_header_block.h) for a script's content type and its names and values. What a script
// may not send is left out.
using CustomHeader = std::pair<std::string, std::string>;
std::string buildVariablesRequest(const std::string& contentType, std::span<const CustomHeader> headers);

// Is the request more than a form in a browser could send: has it fields of its own, or a file in its body?
bool needsServersPermission(const UrlRequest& request);
void askForWhatIsSent(LoadRequest& check, const UrlRequest& request);  // and for nothing else

// All that go out with the request when it is sent to `url`, as "Name: value".
std::vector<std::string> requestFields(const UrlRequest& request, const std::string& url, bool withBody);
