#pragma once

// Fills the hooks of movies and of the display list that are about pictures. Called once, by the program's
// entry and by tests.
void installBitmaps();
