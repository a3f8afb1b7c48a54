#pragma once

class MovieThread;
class TagReader;

// What movies hand to the subsystems that use it. Each owner fills in its members when it is installed. Null:
// the data is read and checked, nothing else happens.
struct MovieHooks {
    // Debugger: tag 58, 63 or 64, with its password or identity
    void (*debugTag)(MovieThread& movie, int tagCode, TagReader& body) = nullptr;
};
extern MovieHooks movieHooks;
