#include "player/movie/character_dictionary.h"

// An imported character may itself be imported by the movie it comes from. Two movies that import from each
// other could close a circle.
static constexpr int kMaxAliases = 16;

Character* CharacterDictionary::at(uint16_t id) const {
    const auto& page = pages_[id >> kPageBits];
    return page ? page->entries[id & ((1 << kPageBits) - 1)].get() : nullptr;
}

Character* CharacterDictionary::find(uint16_t id) const {
    Character* c = at(id);
    for (int i = 0; c && c->kind == kAliasKind; ++i) {
        c = i < kMaxAliases ? c->as<AliasCharacter>()->target : nullptr;
    }
    return c;
}

AliasCharacter* CharacterDictionary::findAlias(uint16_t id) const {
    Character* c = at(id);
    return c ? c->as<AliasCharacter>() : nullptr;
}

std::unique_ptr<Character>* CharacterDictionary::freeSlot(uint16_t id) {
    auto& page = pages_[id >> kPageBits];
    if (!page) page = std::make_unique<Page>();
    auto* slot = &page->entries[id & ((1 << kPageBits) - 1)];
    return *slot ? nullptr : slot;
}

void CharacterDictionary::clear() {
    for (auto& page : pages_) page.reset();
    own_.clear();
}
