/*
 * Answers the clipboard from a single ClipboardOffer inside the process, on the script thread
 * only.
 */
#include "platform/host/clipboard.h"

#include <cassert>

#include "memory/script_thread.h"
#include "platform/headless/state.h"
#include "platform/linux/clipboard_offer.h"

namespace host {
namespace {

ClipboardOffer& offer() {
    static ClipboardOffer content;
    return content;
}

}  // namespace

void offerClipboard(const std::vector<std::string>& types, ClipboardSource* source) {
    assert(script_thread::isCurrent());
    // When replace reports that there are losers, telling them is handed to later instead of being
    // done inside this call.
    if (offer().replace(types, source)) later([] { offer().tellLosers(); });
}

std::vector<std::string> clipboardTypes() {
    assert(script_thread::isCurrent());
    return offer().types();
}

bool readClipboard(const std::string& type, std::string* data) {
    assert(script_thread::isCurrent());
    return offer().read(type, data);
}

}  // namespace host
