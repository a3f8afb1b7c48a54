#pragma once

class SecurityContext;

// Whose rights the running code has. What changes them for one operation is security/scoped_context.h.
// Made anew for each movie.
struct Rights {
    SecurityContext* asker = nullptr;  // that of the code that runs; null: full access
};
