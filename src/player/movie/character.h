#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "foundation/geometry/rect.h"
#include "raster/bitmap_surface.h"

class GC;
class Movie;
struct PlacedBitmapCharacter;

enum CharacterKind : uint8_t {
    kShapeKind = 0,
    kBitmapKind = 1,
    kButtonKind = 2,
    kFontKind = 3,
    kStaticTextKind = 4,
    kSoundKind = 5,
    kSpriteKind = 6,
    kMorphShapeKind = 7,
    kEditTextKind = 9,
    kVideoKind = 10,
    kPlacedBitmapKind = 12,
    kBinaryDataKind = 13,
    kTextLineKind = 14,
    kAliasKind = 96,        // an imported character; stands for one of another movie
    kLoadedMovieKind = 97,  // the root clip of a movie loaded into a clip
    kStageKind = 98,        // the stage, and the root clip of a level
};

// What a subsystem keeps with a character: a font's glyph cache, a sound's place in the mixer.
struct CharacterAttachment {
    virtual ~CharacterAttachment() = default;
};

// A definition of a movie: what display objects show, sounds play, texts are set in.
//
// Plain memory. It belongs to its movie's dictionary; one that the player makes for a single display object
// belongs to that object. `data` lies in the movie's bytes, which stay as long as the movie. Each kind has a
// struct of its own; as<FontCharacter>() gives it.
struct Character {
    // Ids of characters that the player makes itself.
    static constexpr uint16_t kStageId = 65525, kLevelRootId = 65534;

    Character(Movie* movie, uint16_t id, CharacterKind kind, uint16_t tagCode = 0)
        : movie(movie), id(id), tagCode(tagCode), kind(kind) {}
    virtual ~Character() = default;
    Character(const Character&) = delete;
    Character& operator=(const Character&) = delete;

    template <class T>
    T* as() {
        return kind == T::kKind ? static_cast<T*>(this) : nullptr;
    }
    template <class T>
    const T* as() const {
        return kind == T::kKind ? static_cast<const T*>(this) : nullptr;
    }

    Movie* movie;
    const uint8_t* data = nullptr;  // what follows the fields that are kept here
    uint32_t dataLength = 0;
    uint32_t dataOffset = 0;  // from the movie's first byte
    Rect shapeBounds;         // strokes included
    Rect edgeBounds;          // without strokes
    uint16_t id;
    uint16_t tagCode;  // of the tag that defined it; 0: none
    CharacterKind kind;
    int32_t widestLine = -1;     // of a shape or morph shape, in twips; -1: not looked for yet
    bool boundToClass = false;   // of the second script machine
    bool ownedByObject = false;  // goes with its display object
    std::unique_ptr<CharacterAttachment> attachment;
};

struct ShapeCharacter : Character {
    static constexpr CharacterKind kKind = kShapeKind;
    ShapeCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    bool scalingLines = true, nonScalingLines = false;  // there are lines of that sort
    bool nonZeroFill = false;
};

struct MorphShapeCharacter : Character {  // the bounds of the base are those of the start shape
    static constexpr CharacterKind kKind = kMorphShapeKind;
    MorphShapeCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    Rect endShapeBounds, endEdgeBounds;
    bool scalingLines = true, nonScalingLines = false;
};

struct BitmapCharacter : Character {
    static constexpr CharacterKind kKind = kBitmapKind;
    BitmapCharacter(Movie* movie, uint16_t id, uint16_t tagCode);
    ~BitmapCharacter() override;

    // --- bitmap_character.cpp
    // Decoded at first use; without pixels when that fails. What somebody holds stays. The rest goes when
    // memory is needed, and is decoded again.
    std::shared_ptr<BitmapSurface> surface();
    std::shared_ptr<BitmapSurface> surfaceToCopy();                   // stays only if others show it
    bool isDamaged() const { return surface_ && !surface_->pixels; }  // as far as is known
    // Of that collector's movies, or of any: the one that was asked for longest ago. False: all are held.
    static bool dropSurface(const GC* gc);
    void size(int32_t* width, int32_t* height) const;  // pixels
    PlacedBitmapCharacter* image();                    // for placing it

    struct ImageData {  // of the tags that hold a JPEG, PNG or GIF file
        std::span<const uint8_t> file, alpha;
        uint16_t deblocking;  // 8.8
    };
    ImageData imageData() const;

  private:
    void decode(BitmapSurface* out) const;
    void forgetSurface();

    std::shared_ptr<BitmapSurface> surface_;
    std::unique_ptr<PlacedBitmapCharacter> image_;
};

struct ButtonCharacter : Character {
    static constexpr CharacterKind kKind = kButtonKind;
    ButtonCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    bool trackAsMenu = false;
    Rect scale9Grid;
    const uint8_t* colorTransforms = nullptr;  // for the records of tag 7
    uint32_t colorTransformsLength = 0;
    const uint8_t* sounds = nullptr;  // four sound ids, each with its sound information
    uint32_t soundsLength = 0;
};

struct SpriteCharacter : Character {  // `data` is its first tag
    static constexpr CharacterKind kKind = kSpriteKind;
    SpriteCharacter(Movie* movie, uint16_t id, uint16_t tagCode = 0) : Character(movie, id, kKind, tagCode) {}

    uint16_t frameCount = 0;
    bool initActionsQueued = false;
    Rect scale9Grid;
};

struct FontCharacter : Character {  // `data` is the table of glyph offsets, for tag 91 the font file
    static constexpr CharacterKind kKind = kFontKind;
    FontCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    enum Flag : uint8_t {
        kBold = 0x01,
        kItalic = 0x02,
        kWideCodes = 0x04,
        kWideOffsets = 0x08,
        kSmallText = 0x20,
        kShiftJis = 0x40,
        kHasLayout = 0x80
    };
    uint8_t flags = 0;
    uint8_t language = 0;
    uint16_t glyphCount = 0;
    const uint8_t* name = nullptr;   // at its length byte; null: none
    const char* fontName = nullptr;  // of tag 91
    std::string nameText() const;    // either

    // What tag 13 or 62 adds to a font of tag 10, from the name's length byte on.
    const uint8_t* info = nullptr;
    uint32_t infoLength = 0;
    uint16_t infoTag = 0;

    // Of tag 73, one for each glyph; none without one.
    struct AlignmentZone {
        uint16_t xStart = 0, yStart = 0, xSize = 0, ySize = 0;
        uint8_t flags = 0;  // 1: x is valid, 2: y is valid
    };
    std::unique_ptr<AlignmentZone[]> alignmentZones;
    uint8_t tableHint = 0;
};

// Texts keep what tag 74 says about their rendering: 9 bytes from the flags on, or null.
struct StaticTextCharacter : Character {
    static constexpr CharacterKind kKind = kStaticTextKind;
    StaticTextCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    const uint8_t* renderingSettings = nullptr;
};

struct EditTextCharacter : Character {
    static constexpr CharacterKind kKind = kEditTextKind;
    EditTextCharacter(Movie* movie, uint16_t id, uint16_t tagCode = 0)
        : Character(movie, id, kKind, tagCode) {}

    const uint8_t* renderingSettings = nullptr;
};

struct SoundCharacter : Character {
    static constexpr CharacterKind kKind = kSoundKind;
    SoundCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    uint8_t format = 0;
    int32_t sampleCount = 0;  // at the format's rate
    int16_t seekSamples = 0;  // MP3: to pass over at the start
};

struct VideoCharacter : Character {
    static constexpr CharacterKind kKind = kVideoKind;
    VideoCharacter(Movie* movie, uint16_t id, uint16_t tagCode = 0) : Character(movie, id, kKind, tagCode) {}

    std::map<uint16_t, std::span<const uint8_t>> frames;  // those that have arrived
    uint16_t frameCount = 0;
    uint16_t width = 0, height = 0;
    uint8_t codec = 0;
    bool smoothing = false;
    uint8_t deblocking = 0;  // 0 to 7
};

struct BinaryDataCharacter : Character {
    static constexpr CharacterKind kKind = kBinaryDataKind;
    BinaryDataCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}
};

// A bitmap placed as an image.
struct PlacedBitmapCharacter : Character {
    static constexpr CharacterKind kKind = kPlacedBitmapKind;
    PlacedBitmapCharacter(Movie* movie, uint16_t id) : Character(movie, id, kKind) {}

    BitmapCharacter* bitmap = nullptr;  // null: the pixels come from a script's bitmap, in `attachment`
};

struct AliasCharacter : Character {
    static constexpr CharacterKind kKind = kAliasKind;
    AliasCharacter(Movie* movie, uint16_t id, uint16_t tagCode) : Character(movie, id, kKind, tagCode) {}

    Character* target = nullptr;       // null until the import is complete
    const char* importName = nullptr;  // in the movie's bytes
};
