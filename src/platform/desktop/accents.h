#pragma once

#include <gtk/gtk.h>

#include <string>

#include "platform/desktop/composition.h"

// Accents and the Compose key, for games and passwords, which the user's input method stays out of: a context
// of their own composes these.
namespace host {

bool opensAccent(guint symbol);

// `isWriting`: a blank or Backspace would do its own work in a field.
ComposedKey composeAccent(GdkEventKey* event, const std::string& ownText, bool isWriting);

void dropAccent();  // that waits for its letter

}  // namespace host
