#pragma once

// Connects text fields with the player's mouse, keys and focus, and with the variables of scripts.
void installTextEditing();
