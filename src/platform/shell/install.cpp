#include "platform/shell/install.h"

#include "bitmap/cache/cached_picture.h"
#include "platform/shell/text_encodings.h"
#include "vm1/ork1_machine.h"

void installSubsystems() {
    installTextEncodings();
    installBitmapCache();
    installOrk1();
}
