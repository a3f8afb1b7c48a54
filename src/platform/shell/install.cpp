#include "platform/shell/install.h"

#include "bitmap/cache/cached_picture.h"
#include "bitmap/install.h"
#include "media/sound/mixer/media_state.h"
#include "net/io/url_stream.h"
#include "platform/shell/text_encodings.h"
#include "text/classic/install.h"
#include "vm1/ork1_machine.h"

void installSubsystems() {
    installTextEncodings();
    installBitmapCache();
    installBitmaps();
    installOrk1();
    installClassicText();
    installSound();
    installNetwork();
}
