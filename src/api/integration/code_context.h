// A movie as its scripts know it: its rights, its names, and the classes that its characters are linked to.
#pragma once

#include <span>
#include <unordered_map>

#include "memory/collected_list.h"
#include "player/movie/character.h"
#include "vm2/exec/env.h"

class Movie;
class SecurityContext;

namespace ork2 {

class PlayerToplevel;
class PlayerVmCore;

// One for each movie that has needed the second machine. Its code keeps it alive, and it keeps the movie.
class PlayerCodeContext final : public CodeContext {
  public:
    // Made on first use, and with it the machine and the toplevel of the movie or its home. Null when
    // the movie has no rights yet or scripts cannot run.
    static PlayerCodeContext* of(Movie& movie);
    static PlayerCodeContext* ifMade(const Movie& movie);
    // For a movie whose code goes where its loader has said.
    static PlayerCodeContext* make(Movie& movie, DomainEnv* domainEnv);

    PlayerCodeContext(Movie& movie, DomainEnv* domainEnv, SecurityContext* rights);
    ~PlayerCodeContext() override;

    PlayerToplevel& toplevel() const;
    PlayerCodeContext& withRights(SecurityContext& rights);  // of the same movie; the latest is kept

    // Hands the bytecode and the class links that have arrived to the machine, and runs what asks for it.
    void decodeArrivedCode();

    // --- Linked classes. Every movie of the toplevel is asked.

    ClassClosure* classForCharacter(const Character& character) const;
    // Of the type or of its nearest base that has one. InvalidZMVError 2136 when it is not of that kind.
    Character* findCharacterForClass(const Traits* instances, std::optional<CharacterKind> kind = {}) const;
    void unbindCharacters();

    Member<Movie> movie;
    Member<SecurityContext> securityContext;
    Member<DomainEnv> domainEnv;

  private:
    ScriptEnv* loadKobTag(std::span<const uint8_t> kob);
    void bindSymbolClass(Character* character, const char* className);
    void bind(Character& character, ClassClosure* linked);

    Member<PlayerCodeContext> withOtherRights_;
    CollectedList<Member<ClassClosure>> linkedClasses_;  // keeps alive what the two maps name
    std::unordered_map<const Character*, ClassClosure*> classOfCharacter_;
    std::unordered_map<const Traits*, Character*> characterOfClass_;
};

void frameReached(Movie& movie, int32_t frame);  // before it runs: what has waited for it is due

}  // namespace ork2
