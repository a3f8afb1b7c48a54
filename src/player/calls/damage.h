#pragma once

class MovieThread;
class Ork1Object;

// What the stage tells the script machines of a movie that ends because it is damaged. Scripts may run.
namespace api_calls {
bool movieDamaged(MovieThread& movie);  // false: no script of this machine has loaded it
}
namespace ork1_calls {
void loadBroken(MovieThread& place, Ork1Object& loader);  // which had loaded it there
}
