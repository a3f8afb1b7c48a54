#pragma once

class Ork1Object;

// Whoever is let in by a movie of another site may use its built-in classes. But all movies of that site
// share them, so he may not change them. False also for what he cannot reach at all.
bool mayChange(Ork1Object& object);
