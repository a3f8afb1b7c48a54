/*
 * Plays a tiny movie in a fresh player and reports each native that the machine then lists as
 * missing.
 */
#include <gtest/gtest.h>

#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

// The class library binds natives by number: each number must have its function.
TEST(Natives, AllThatTheLibraryBindsExist) {
    PlayerGlobals globals;
    Player player(&globals);
    const odc::Bytes bytes = odc::buildMovie("#movie 8\nvar o = {};\n").bytes;
    Movie* movie = player.openLevel(0);
    movie->setTotalBytes(int32_t(bytes.size()));
    movie->pushData(bytes.data(), uint32_t(bytes.size()));
    movie->loadComplete(true);
    // The variable shows that the movie's script has run; without this check, an empty list could
    // just mean that nothing was played.
    ASSERT_TRUE(movie->scriptObject->findPropertyByCString("o"));
    for (const Ork1Machine::Native& native : player.ork1->missingNatives) {
        ADD_FAILURE() << "class " << native.classNumber << ", method " << native.method;
    }
}
