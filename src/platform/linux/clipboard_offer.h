#pragma once

#include <string>
#include <vector>

#include "platform/host/clipboard.h"

namespace host {

// What this program has promised to the clipboard, and the sources that have yet to hear that they lost it.
class ClipboardOffer {
  public:
    // Answers whether `tellLosers` has work now: the caller runs it from the event loop.
    bool replace(const std::vector<std::string>& types, ClipboardSource* source);
    void tellLosers();

    const std::vector<std::string>& types() const { return types_; }
    bool read(const std::string& type, std::string* data) const;

  private:
    std::vector<std::string> types_;
    ClipboardSource* source_ = nullptr;
    std::vector<ClipboardSource*> losers_;
};

}  // namespace host
