/*
 * Turns a print request into options and hands its target clip to printMovie().
 */
#include "vm1/print_requests.h"

#include <cstring>

#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

void printRequestedClip(Player& player, const UrlRequest& request) {
    Movie& main = mainMovieSeenFrom(request.clip, player);
    Timeline* const clip = player.ork1->findTarget(&main, request.target.text());
    // A target that names no clip prints nothing.
    if (!clip) return;
    const char* const url = request.url.text();
    const char* const area = std::strchr(url, '#');
    uint32_t options = kPrintAllFrames;
    // The whole rest from "#" on is compared: "PrintAsBitmap:#bframe" gives all frames, each
    // fitted, as bitmaps; "Print:" alone gives just all frames.
    if (area && !compareNoCase(area, "#bmax")) options |= kFitAllFrames;
    if (area && !compareNoCase(area, "#bframe")) options |= kFitEachFrame;
    if (matchPrefixNoCase(url, "PrintAsBitmap:")) options |= kPrintAsBitmap;
    printMovie(player, clip, options, request.asker);
}
