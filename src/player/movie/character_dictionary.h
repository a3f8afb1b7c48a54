#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "player/movie/character.h"

// The definitions of one movie by their ids. It owns them.
class CharacterDictionary {
  public:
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
    T* create(MovieThread* movie, uint16_t id, Args&&... args) {
        std::unique_ptr<Character>* slot = freeSlot(id);
        if (!slot) return nullptr;
        *slot = std::make_unique<T>(movie, id, std::forward<Args>(args)...);
        return static_cast<T*>(slot->get());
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
};
