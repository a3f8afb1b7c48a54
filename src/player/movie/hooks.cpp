#include "player/core/ork1_hooks.h"
#include "player/movie/movie_hooks.h"

Ork1Hooks ork1Hooks;
MovieHooks movieHooks;
