#pragma once

class SecurityContext;

// Whose rights the running code has. What changes them for one operation is security/scoped_context.h.
// Made anew for each movie.
struct Rights {
    SecurityContext* securityContext = nullptr;           // of the code that runs; null: full access
    SecurityContext* secondarySecurityContext = nullptr;  // of an old movie that has called a built-in class

    SecurityContext* currentGlobalContext() const {
        return secondarySecurityContext ? secondarySecurityContext : securityContext;
    }
};
