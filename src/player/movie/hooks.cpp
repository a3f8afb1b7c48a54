/*
 * Holds the one definition of the global ork1Hooks.
 */
#include "player/core/ork1_hooks.h"

Ork1Hooks ork1Hooks;
