#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>

#include "player/movie/character.h"

// The definitions of one movie by their ids. It owns them.
class CharacterDictionary {
  public:
    // What the player itself defines for a movie's scripts. Movies may use these ids too.
    enum OwnId : uint16_t {
        kTextLineId = 65521,
        kEmptyButtonId = 65526,
        kEmptyShapeId = 65528,
        kEmptyFieldId = 65529,
        kEmptyClipId = 65530
    };

    CharacterDictionary() = default;
    CharacterDictionary(const CharacterDictionary&) = delete;
    CharacterDictionary& operator=(const CharacterDictionary&) = delete;

    // The definition with that id, for an imported one what it stands for; null when there is none.
    Character* find(uint16_t id) const;
    template <class T>
    T* findAs(uint16_t id) const {
        Character* c = find(id);
        return c ? c->as<T>() : nullptr;
    }

    AliasCharacter* findAlias(uint16_t id) const;  // an imported one itself

    // Null when the id is taken: the first definition counts.
    template <class T, class... Args>
    T* create(Movie* movie, uint16_t id, Args&&... args) {
        std::unique_ptr<Character>* slot = freeSlot(id);
        if (!slot) return nullptr;
        *slot = std::make_unique<T>(movie, id, std::forward<Args>(args)...);
        return static_cast<T*>(slot->get());
    }

    // What the player itself has made for a movie's scripts, such as the one definition of all clips that
    // they create. It is made when first needed. No tag can name it, define it or give it a class.
    template <class T, class... Args>
    T* own(Movie* movie, OwnId id, Args&&... args) {
        std::unique_ptr<Character>& made = own_[id];
        if (!made) made = std::make_unique<T>(movie, id, std::forward<Args>(args)...);
        return static_cast<T*>(made.get());
    }

    void clear();

  private:
    // Pages are made when their first id is used.
    static constexpr int kPageBits = 8;
    struct Page {
        std::unique_ptr<Character> entries[1 << kPageBits];
    };

    Character* at(uint16_t id) const;
    std::unique_ptr<Character>* freeSlot(uint16_t id);

    std::unique_ptr<Page> pages_[1 << (16 - kPageBits)];
    std::map<OwnId, std::unique_ptr<Character>> own_;
};
