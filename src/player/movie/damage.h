// What becomes of movies that are damaged. The main movie ends the player's content. Any other ends alone,
// before the play step is over, and whoever has loaded it hears of it.
#pragma once

#include <cstdint>
#include <string>

struct Character;
class Movie;
class Player;

// Something in the movie cannot be used: what, and where.
void reportDamage(Movie& movie, const std::string& what);
void reportDamage(Movie& movie, const char* what, uint32_t position);  // from the movie's first byte
void reportDamage(const Character& character);                         // its data cannot be read
void reportDamagedTag(Movie& movie, int code, uint32_t position);

// The movie ends within a tag. The frames before that still play, and then it ends.
void reportBreakOff(Movie& movie, uint32_t position);
bool breaksOff(const Movie& movie);
void frameMissing(Movie& movie);  // the next one may still arrive

// The stack is used up, because somebody's clips lie too deep in each other. All work stops, as for bad
// content, until the next play step asks whether a guest was to blame, which then has ended.
void reportTooDeep(Player& player);
bool guestWasTooDeep(Player& player);

// There is not enough memory for a picture that was to be loaded.
void reportNoRoom(Movie& movie);
bool lacksRoom(const Movie& movie);

void reportTooSlow(Player& player);  // the picture cannot be painted in any reasonable time

// In loops over what a movie places: true ends them, and the movie, with all its clips. Where a script has
// led there its own limit counts, unless the window is to close.
bool takesTooLong(Movie& movie);

std::string damageThatEnds(const Movie& movie);  // empty: none does
void endDamagedMovies(Player& player);           // but the main one
void forgetDamage(const Movie& movie);
