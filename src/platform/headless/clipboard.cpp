#include "platform/host/clipboard.h"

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
    if (offer().replace(types, source)) later([] { offer().tellLosers(); });
}

std::vector<std::string> clipboardTypes() {
    return offer().types();
}

bool readClipboard(const std::string& type, std::string* data) {
    return offer().read(type, data);
}

}  // namespace host
