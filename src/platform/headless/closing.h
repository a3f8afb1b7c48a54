#pragma once

namespace host {

struct Window;

// A user presses the window's close button that much later, also while its movie works.
void closeLater(Window* window, int ms);

}  // namespace host
