#pragma once

#include <string>
#include <vector>

// The desktop's clipboard. Main thread only.
//
// Content is promised: the data is made when somebody asks for it. Types are MIME names or names of our own;
// "text/plain" is always UTF-8.
namespace host {

struct ClipboardSource {
    virtual std::string provide(const std::string& type) = 0;
    virtual void lost() = 0;  // the clipboard has other content now, and the source is free to go

  protected:
    ~ClipboardSource() = default;
};

// Replaces the clipboard's content; no types empties it. The source must live until `lost`, which comes from
// the event loop. To add a type, offer the longer list again with the same source: that is no loss.
void offerClipboard(const std::vector<std::string>& types, ClipboardSource* source);

// These two may wait for another program. No event or timer reaches the player meanwhile.
std::vector<std::string> clipboardTypes();
bool readClipboard(const std::string& type, std::string* data);  // our own promises are asked directly

}  // namespace host
