#pragma once

class Player;
class UrlRequest;

// What the action print() leaves behind: a request for "Print:#bmax" and the like, whose target is a clip.
// The part behind "#" tells what the pages show.
void printRequestedClip(Player& player, const UrlRequest& request);
