#pragma once

#include <cstdint>

class Player;
class SecurityContext;
struct UserAction;

// Who is asking? Some wishes are not granted to every movie, whatever its sandbox lets it reach: they are for
// movies of the user's own disk, or only while he acts, or only for the movie that he has opened. Null stands
// for the player itself, which needs no leave.

// A server has sent it.
bool isFromNetwork(const SecurityContext* asker);

// Movies from the network fill the screen and replace what the user has copied only when he has just clicked
// or pressed a key, and that was for them (Devices::actionHere). They start programs only while they handle
// it (Devices::currentAction).
bool mayActNow(const SecurityContext* asker, const UserAction& action);

// What is typed into the content of another domain is none of a script's business. Null hears nothing of it.
bool mayHearKeys(const Player& player, SecurityContext* asker);

// Pages in the browser, too, and one for each action: true takes it. As which page is opened can tell the
// network what a movie has read, this also holds for movies that read the user's files.
//
// Intros end with a page, and the user has opened the movie for that. So the first one that the movie in the
// window opens needs no action; it is the only one of all that scripts put there after each other.
enum class Page { kShown, kForProgram };  // the latter always needs one: a mail, a call
bool takePage(Player& player, const SecurityContext* asker, Page page = Page::kShown);

// Commands to the program around the player, as "fscommand" gives them. They are for the movie in the window
// and whom it trusts. One from the network may only close the window or change how it shows in it.
bool mayCommand(const Player& player, SecurityContext* asker, const char* command);
