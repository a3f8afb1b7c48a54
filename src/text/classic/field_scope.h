#pragma once

#include "player/core/current_movie.h"
#include "security/scoped_context.h"

class Movie;
class Ork1ActionContext;
class TextField;
class Timeline;

// Those of its movie. In an image, which anybody may fill, those of the script that has made the field.
SecurityContext* rightsOfField(const TextField& field);

// While it lives, the first script machine works as for code of a field's movie: with its rights, and by the
// rules of its version.
class FieldScope {
  public:
    explicit FieldScope(TextField& field);
    ~FieldScope();
    FieldScope(const FieldScope&) = delete;
    FieldScope& operator=(const FieldScope&) = delete;

    Timeline* clip;  // whose variables the field means; null: it has no such scripts

  private:
    Player& player_;
    ExactRights rights_;
    const ScopedMovie movie_;
    Ork1ActionContext* context_ = nullptr;
};
