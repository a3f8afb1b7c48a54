#pragma once

// Fills the hooks for text fields. Called once, by the program's entry and by tests.
void installClassicText();
