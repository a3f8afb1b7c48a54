#include "platform/shell/install.h"

#include "platform/shell/text_encodings.h"

void installSubsystems() {
    installTextEncodings();
}
