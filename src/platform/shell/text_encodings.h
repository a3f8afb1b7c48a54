#pragma once

// Texts in the encodings of old movies, for the conversions of foundation/strings/utf.h. The keyboard always
// types Latin characters; the system's own script follows the user's language.
void installTextEncodings();
