/*
 * Keeps the source that now provides the clipboard's data, and queues each one it displaces until
 * tellLosers runs.
 */
#include "platform/linux/clipboard_offer.h"

#include <algorithm>

namespace host {

bool ClipboardOffer::replace(const std::vector<std::string>& types, ClipboardSource* source) {
    if (types.empty()) source = nullptr;
    // A source that takes the clipboard back in time is not told that it lost it.
    std::erase(losers_, source);
    if (source_ && source_ != source) losers_.push_back(source_);
    types_ = types;
    source_ = source;
    return !losers_.empty();
}

void ClipboardOffer::tellLosers() {
    std::vector<ClipboardSource*> losers;
    // Emptied first, so a replace() from within lost() cannot disturb the loop.
    losers.swap(losers_);
    for (ClipboardSource* source : losers) source->lost();
}

bool ClipboardOffer::read(const std::string& type, std::string* data) const {
    if (std::find(types_.begin(), types_.end(), type) == types_.end()) return false;
    *data = source_->provide(type);
    return true;
}

}  // namespace host
