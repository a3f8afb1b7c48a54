/*
 * Holds a movie's life from creation to unloading, and what others ask of it. reset() empties it
 * for new content, while leaveStage() takes it out of the player's activity and detaches its
 * script object. Exports map names to ids, and the dictionary turns an id into a character when
 * somebody asks. byteCountsOf() tells how much of a movie or clip has arrived.
 */
#include "player/movie/movie.h"

#include <zlib.h>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/hash_table.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/api.h"
#include "player/calls/ork1.h"
#include "player/calls/sound.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/damage.h"
#include "player/movie/tags.h"
#include "security/context.h"
#include "vm1/object/code_cache.h"
#include "vm1/object/ork1_object.h"

Movie::Movie(Player* player) : Timeline(player) {
    // A timeline refers to the movie it belongs to, and a movie is its own.
    movie = this;
}

Movie::~Movie() {
    forgetDamage(*this);
    // At the player's end, the objects used below may already be gone.
    if (player->lifetime.onlyFinalizersLeft) return;
    if (opened_) std::erase(player->loadedMovies, this);
    if (displayList) displayList->loadingMovies.remove(this);
    player->holdMovieData(std::move(bytes));
}

Movie* Movie::create(Player* player) {
    return gcNew<Movie>(player->gc, 0, player);
}

void Movie::EndInflate::operator()(z_stream_s* stream) const {
    // inflateEnd() needs the structure to free what zlib allocated, so the delete comes after it.
    inflateEnd(stream);
    delete stream;
}

// Brings the content's fields back to their first values, while the display object and the script
// object stay attached. What still runs or shows is stopped before the bytes are given away,
// because characters point into them. A new field that depends on the content has to be cleared
// here too.
void Movie::reset() {
    std::erase(player->loadedMovies, this);
    stop();
    sound_calls::timelineGone(*this);
    // `loading_` is still needed here and is cleared further down.
    if (displayList && loading_) displayList->loadingMovies.remove(this);
    if (displayObject) displayObject->destroyChildren();
    if (scriptObject) ork1_calls::clearClipObject(*scriptObject);

    forgetDamage(*this);
    player->holdMovieData(std::move(bytes));
    setFrames(nullptr, 0, 0, 0);
    state = kLoop | kPlaying;
    fonts.clear();
    dictionary.clear();
    jpegTables = nullptr;
    jpegTablesLength = 0;
    scenes.clear();
    frameLabels.clear();
    exports_.reset();
    exportNames_.clear();
    importUrl_ = nullptr;
    importedIds_.clear();
    importer = nullptr;
    importedMovies_ = nullptr;
    attachment.reset();
    codeCache = nullptr;
    arrivedCode.clear();
    codeOfFrame_.clear();
    codeContext = nullptr;
    loaderInfo = nullptr;
    home = nullptr;
    classLibrary = nullptr;

    totalBytes = -1;
    bytesReceived = 0;
    contentKind = kNothing;
    version = 0;
    caseSensitive = false;
    fileAttributes = 0;
    frameRect.setEmpty();
    frameRate = 12;
    // The period is in milliseconds and must match the rate: 1000 / 12 is about 83.3.
    framePeriod = 1000.0 / 12;
    antialiasMode = kDefaultAntialiasMode;
    antialiasTables.reset();
    antialiasMaxLevel = 4;
    securityContext = nullptr;
    loadNews = nullptr;
    loadNumber = 0;

    definitions_ = TagReader();
    headCount_ = 0;
    opened_ = ended_ = failed_ = dataEnded_ = definitionsEnded_ = loading_ = false;
    start_ = Start::kAtOnce;
    framesLoaded_ = 0;
    inflater_.reset();
    image_.clear();
}

void Movie::lendTo(SecurityContext* loader) {
    securityContext = loader;
    // The script object has a context of its own, which must stay the same as the movie's.
    if (scriptObject) scriptObject->securityContext = loader;
}

void Movie::leaveStage() {
    stop();
    sound_calls::timelineGone(*this);
    player->stopMovieActivity(this);
    api_calls::movieLeft(*this);
    if (displayList) displayList->forgetTimeline(this);
    // The root movie keeps its script object.
    if (!scriptObject || isRoot()) return;
    // Scripts that hold it find what has taken its place. Its variables go with its object, which functions
    // that were defined in the movie only name.
    static_cast<Ork1ClipObject*>(scriptObject.get())->timeline = nullptr;
    scriptObject = nullptr;
}

bool Movie::isRoot() const {
    return player->rootMovie == this;
}

Movie* Movie::movieAround() const {
    // A movie without a parent that is not the root counts as being inside the root.
    return isRoot() ? nullptr : parentMovie ? parentMovie.get() : player->rootMovie.get();
}

void Movie::addExport(const char* name, uint16_t id) {
    if (!exports_) {
        // The first export fixes whether names are compared by case, so `caseSensitive` must be
        // set before it.
        exports_ = std::make_unique<StringHashTable>(64, caseSensitive ? StringHashTable::kCaseSensitive : 0);
    }
    // The table holds the id and not the character, so a name can be exported before its character
    // is defined.
    exports_->insert(reinterpret_cast<HashTable::Word>(name), id);
    // One character may be exported under several names, and all are kept.
    exportNames_[id].push_back(name);
}

std::span<const char* const> Movie::exportNamesOf(const Character& character) const {
    const auto names = exportNames_.find(character.id);
    // Ids repeat between movies. A character of another movie with the same id is not the one in
    // this dictionary, and gets no names.
    if (names == exportNames_.end() || dictionary.find(character.id) != &character) return {};
    return names->second;
}

Character* Movie::findExport(const char* name) const {
    HashTable::Word id;
    bool known = exports_ && exports_->lookup(reinterpret_cast<HashTable::Word>(name), &id);
    return known ? dictionary.find(static_cast<uint16_t>(id)) : nullptr;
}

Character* Movie::emptySpriteCharacter() {
    auto* const sprite = dictionary.own<SpriteCharacter>(this, CharacterDictionary::kEmptyClipId);
    // An empty clip still has one frame.
    sprite->frameCount = 1;
    return sprite;
}

Character* Movie::emptyShapeCharacter() {
    return dictionary.own<ShapeCharacter>(this, CharacterDictionary::kEmptyShapeId, kTagShape1);
}

Character* Movie::emptyButtonCharacter() {
    return dictionary.own<ButtonCharacter>(this, CharacterDictionary::kEmptyButtonId, kTagButton2);
}

FontCharacter* Movie::findFont(const char* name, uint8_t style, bool ofTag91) const {
    constexpr uint8_t kStyle = FontCharacter::kBold | FontCharacter::kItalic | FontCharacter::kShiftJis;
    for (FontCharacter* font : fonts) {
        // The three style bits must match exactly, so a search for bold does not find a font that
        // is bold and italic. Other flags of the font, such as wide offsets, play no part.
        const bool fits = (font->tagCode == kTagFont4) == ofTag91 && (font->flags & kStyle) == style;
        if (fits && equalsNoCase(font->nameText().c_str(), name)) return font;
    }
    return nullptr;
}

Character* Movie::characterOfClass(const char* name) {
    return name && usesOrk2() ? api_calls::characterOfClass(*this, name) : nullptr;
}

// Headers can be wrong, or leave it to the sender to tell.
static int64_t lengthOf(const Movie& movie) {
    // Once everything has arrived, the real size counts, whatever the header declared.
    if (movie.hasEnded() && !movie.hasFailed()) return movie.bytes->size();
    const uint32_t declared = movie.bytes->capacity();
    // A declared size of kMaxSize or more is taken as unknown. Then the sender's total is used,
    // and its -1 for unknown becomes 0.
    return declared < MovieBytes::kMaxSize ? declared : std::max(movie.totalBytes, 0);
}

ByteCounts byteCountsOf(const Timeline& clip) {
    const Movie& movie = *clip.movie;
    // Kinds after kMovie count what was received, not movie.bytes, so this depends on the order of
    // the kinds.
    if (movie.contentKind > Movie::kMovie) return {movie.bytesReceived, std::max(movie.totalBytes, 0)};
    if (&clip == &movie) return movie.bytes ? ByteCounts{movie.bytes->size(), lengthOf(movie)} : ByteCounts{};
    const Character* character = clip.displayObject ? clip.displayObject->character : nullptr;
    // A sprite is defined when its tag has arrived, so both counts are the same. Clips of other
    // kinds, or without a character, give 0.
    const uint32_t length = character && character->kind == kSpriteKind ? character->dataLength : 0;
    return {length, length};
}
