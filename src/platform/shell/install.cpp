/*
 * Calls the installers of the text encodings and of ork1, in that order.
 */
#include "platform/shell/install.h"

#include "platform/shell/text_encodings.h"
#include "vm1/ork1_machine.h"

void installSubsystems() {
    installTextEncodings();
    installOrk1();
}
