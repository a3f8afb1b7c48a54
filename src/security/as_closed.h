#pragma once

class SecurityContext;

// May whoever can use what belongs to `movie` also use what belongs to `other`? Then what he may have left in
// the one can do no harm in the other. False: not everybody, or it is not sure.
bool isAsClosedAs(const SecurityContext& movie, const SecurityContext& other);
