/*
 * Turns one tag of a movie into a character in its dictionary, or adds to a character or movie
 * that is already there. readDefinition() picks a handler from a table by tag code. Handlers read
 * the fixed fields at the front of the body and note where the rest lies, so the order of the
 * reads is the layout of the tag. Tags that add to a character find it by id, so they have an
 * effect only after its definition. Handlers signal a body that is too short through
 * body.truncated, and readDefinition() reports it in one place.
 */
#include "player/movie/definitions.h"

#include <algorithm>
#include <vector>

#include "player/calls/debug.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"

namespace {

// What is left of the tag belongs to the character; others read it when they need it.
void keepRest(Character& character, const TagReader& body) {
    // This borrows the bytes of the body and copies nothing, so they must outlive the character's
    // use of them. Call it when all leading fields have been read, since it keeps whatever lies
    // behind the current position.
    character.data = body.here();
    character.dataLength = body.remaining();
    character.dataOffset = body.position;
}

// A new character with the id that the tag begins with; null when that is taken.
template <class T>
T* create(Movie& movie, int code, TagReader& body) {
    // An id cut off by the end of the body creates nothing and is reported as damage. An id that
    // is taken leaves `truncated` unset, so the second definition is dropped silently and the
    // first one stays.
    uint16_t id = body.readU16();
    return body.truncated ? nullptr : movie.dictionary.create<T>(&movie, id, static_cast<uint16_t>(code));
}

// --- Shapes

template <class T>
void readLineFlags(T& shape, uint8_t flags) {
    // The two bits are independent: flags of 3 mean that the shape has both kinds of lines.
    shape.scalingLines = flags & 0x01;
    shape.nonScalingLines = flags & 0x02;
}

void defineShape(Movie& movie, int code, TagReader& body) {
    auto* shape = create<ShapeCharacter>(movie, code, body);
    if (!shape) return;
    body.readRect(&shape->shapeBounds);
    // Older tags have one rectangle, which then serves for both bounds. With kTagShape4 the next
    // read replaces this copy.
    shape->edgeBounds = shape->shapeBounds;
    if (code == kTagShape4) {
        body.readRect(&shape->edgeBounds);
        uint8_t flags = body.readU8();
        readLineFlags(*shape, flags);
        shape->nonZeroFill = flags & 0x04;
    }
    keepRest(*shape, body);
}

void defineMorphShape(Movie& movie, int code, TagReader& body) {
    auto* shape = create<MorphShapeCharacter>(movie, code, body);
    if (!shape) return;
    body.readRect(&shape->shapeBounds);
    body.readRect(&shape->endShapeBounds);
    // Both copies are made before the tag code is looked at, so the edge bounds of the start and
    // the end shape are set for either tag.
    shape->edgeBounds = shape->shapeBounds;
    shape->endEdgeBounds = shape->endShapeBounds;
    if (code == kTagMorphShape2) {
        body.readRect(&shape->edgeBounds);
        body.readRect(&shape->endEdgeBounds);
        readLineFlags(*shape, body.readU8());
    }
    keepRest(*shape, body);
}

// --- Bitmaps

void keepJpegTables(Movie& movie, int, TagReader& body) {
    // The first tables stay for the whole movie and later ones are ignored. Movie::reset() clears
    // the pointer, so the next content can bring its own.
    if (movie.jpegTables) return;
    movie.jpegTables = body.here();
    movie.jpegTablesLength = body.remaining();
}

void defineBitmap(Movie& movie, int code, TagReader& body) {
    // Nothing is decoded here. Behind the id, everything is kept as it is, and the tag code given
    // to create() tells the formats apart later.
    if (auto* bitmap = create<BitmapCharacter>(movie, code, body)) keepRest(*bitmap, body);
}

// --- Buttons

void defineButton(Movie& movie, int code, TagReader& body) {
    auto* button = create<ButtonCharacter>(movie, code, body);
    if (!button) return;
    // kTagButton1 has no such byte. Reading one there would take the first byte of the button's
    // data.
    if (code == kTagButton2) button->trackAsMenu = body.readU8() & 0x01;
    keepRest(*button, body);
}

void addButtonColorTransforms(Movie& movie, int, TagReader& body) {
    // An id that is unknown or belongs to another kind of character gives null, and the tag is
    // then passed over without being reported.
    auto* button = movie.dictionary.findAs<ButtonCharacter>(body.readU16());
    if (!button) return;
    button->colorTransforms = body.here();
    button->colorTransformsLength = body.remaining();
}

void addButtonSounds(Movie& movie, int, TagReader& body) {
    auto* button = movie.dictionary.findAs<ButtonCharacter>(body.readU16());
    if (!button) return;
    // A later tag for the same button replaces this one, unlike the JPEG tables, where the first
    // wins.
    button->sounds = body.here();
    button->soundsLength = body.remaining();
}

void addScalingGrid(Movie& movie, int, TagReader& body) {
    Character* character = movie.dictionary.find(body.readU16());
    Rect grid;
    // The rectangle is read before the character is checked, so a body that is too short counts as
    // damaged even when the id is unknown.
    body.readRect(&grid);
    if (!character) return;
    if (auto* sprite = character->as<SpriteCharacter>()) sprite->scale9Grid = grid;
    if (auto* button = character->as<ButtonCharacter>()) button->scale9Grid = grid;
}

// --- Fonts and texts

void defineFont1(Movie& movie, int code, TagReader& body) {
    auto* font = create<FontCharacter>(movie, code, body);
    if (!font) return;
    // Movie::findFont() walks this list from the front, so of two fonts with the same name and
    // style the one defined first is found.
    movie.fonts.push_back(font);
    keepRest(*font, body);
    // A font that ends after its id is allowed. Reading on would mark it as damaged.
    if (body.atEnd()) return;
    // The data begin with a table of two-byte offsets, and the first offset is also the size of
    // the table. An offset of 20 therefore means 20 / 2 = 10 glyphs. keepRest() has to come before
    // this read, so that the data still include that entry.
    font->glyphCount = body.readU16() / 2;  // the first glyph follows the table
    // The whole table must lie within the data, so 10 glyphs need at least 20 bytes. Otherwise the
    // font stays, but without glyphs.
    if (font->glyphCount * 2u > font->dataLength) {
        font->glyphCount = 0;
        body.truncated = true;
    }
}

void addFontInfo(Movie& movie, int code, TagReader& body) {
    auto* font = movie.dictionary.findAs<FontCharacter>(body.readU16());
    // The later font tags carry a name of their own, so this information is taken for kTagFont1
    // alone.
    if (!font || font->tagCode != kTagFont1) return;
    // Both are taken before the name is skipped, because `info` and `name` start at the byte with
    // the name's length. FontCharacter::nameText() reads that byte as name[0].
    const uint8_t* info = body.here();
    const uint32_t length = body.remaining();
    body.skipBytes(body.readU8());  // the name
    if (body.truncated) return;
    // The font is changed only once the name is known to fit, so a damaged tag leaves it as it
    // was.
    font->info = font->name = info;
    font->infoLength = length;
    font->infoTag = static_cast<uint16_t>(code);
}

void defineFont2(Movie& movie, int code, TagReader& body) {
    auto* font = create<FontCharacter>(movie, code, body);
    if (!font) return;
    movie.fonts.push_back(font);
    font->flags = body.readU8();
    font->language = body.readU8();
    // This points at the length byte, not at the first letter, as nameText() expects.
    font->name = body.here();
    body.skipBytes(body.readU8());
    // The length byte promised more than the body has. Without this, nameText() would read past
    // the end.
    if (body.truncated) font->name = nullptr;
    // The body may end right after the name, which counts as no glyphs and not as damage.
    uint32_t count = body.atEnd() ? 0 : body.readU16();
    keepRest(*font, body);
    // A font without glyphs only names one of the device's.
    if (count == 0 || body.truncated) return;
    // The table has one entry more than there are glyphs. With 3 glyphs and wide offsets it takes
    // (3 + 1) * 4 = 16 bytes. The count is stored only if all of them are there, so whoever sees a
    // count can rely on the table. The data were kept before this skip and thus begin with the
    // table.
    uint32_t entry = font->flags & FontCharacter::kWideOffsets ? 4 : 2;
    if (body.skipBytes((count + 1) * entry)) font->glyphCount = static_cast<uint16_t>(count);
}

void addAlignmentZones(Movie& movie, int, TagReader& body) {
    auto* font = movie.dictionary.findAs<FontCharacter>(body.readU16());
    if (!font || (font->tagCode != kTagFont2 && font->tagCode != kTagFont3)) return;
    // The hint is in the top two bits: 0x80 gives 2.
    uint8_t hint = body.readU8() >> 6;
    // This comes before the allocation, so a short body is turned away early. A font of 100 glyphs
    // needs at least 200 bytes here.
    if (body.remaining() < font->glyphCount * 2u) {  // a count and flags are the least for each
        body.truncated = true;
        return;
    }
    // The entries start out as zeros, which is what a glyph with fewer than two words keeps as its
    // zone.
    auto zones = std::make_unique<FontCharacter::AlignmentZone[]>(font->glyphCount);
    for (int i = 0; i < font->glyphCount; ++i) {
        FontCharacter::AlignmentZone& zone = zones[i];
        // A word has four bytes, and the four 16-bit values take up two of them. With 3 words, 8
        // bytes are read and the remaining 4 are skipped. With 1 word nothing is read, and its 4
        // bytes are skipped.
        uint32_t words = body.readU8();
        if (words >= 2) {
            zone.xStart = body.readU16();
            zone.yStart = body.readU16();
            zone.xSize = body.readU16();
            zone.ySize = body.readU16();
            words -= 2;
        }
        body.skipBytes(words * 4);
        zone.flags = body.readU8();
    }
    // The zones are handed over only when complete. A table that breaks off is freed here, and the
    // font keeps what it had.
    if (body.truncated) return;
    font->alignmentZones = std::move(zones);
    font->tableHint = hint;
}

void defineFont4(Movie& movie, int code, TagReader& body) {
    auto* font = create<FontCharacter>(movie, code, body);
    if (!font) return;
    movie.fonts.push_back(font);
    constexpr uint8_t kHasData = 0x04;
    uint8_t flags = body.readU8();
    // The other bits, such as kHasData, belong to this tag and must not be mistaken for the font's
    // flags, like kWideOffsets.
    font->flags = flags & (FontCharacter::kBold | FontCharacter::kItalic);
    // The name is a terminated string here, without a length byte, so it goes into `fontName`,
    // which nameText() prefers to `name`.
    font->fontName = body.readString();
    if (flags & kHasData) keepRest(*font, body);
}

template <class T>
void defineText(Movie& movie, int code, TagReader& body) {
    auto* text = create<T>(movie, code, body);
    if (!text) return;
    body.readRect(&text->shapeBounds);
    // Texts have a single rectangle, so both bounds are the same.
    text->edgeBounds = text->shapeBounds;
    keepRest(*text, body);
}

void addTextSettings(Movie& movie, int, TagReader& body) {
    constexpr uint32_t kLength = 9;
    Character* character = movie.dictionary.find(body.readU16());
    // The character gets a pointer without a length, so the nine bytes must be there before it is
    // set. A shorter tag is passed over.
    if (!character || body.remaining() < kLength) return;
    if (auto* text = character->as<StaticTextCharacter>()) text->renderingSettings = body.here();
    if (auto* text = character->as<EditTextCharacter>()) text->renderingSettings = body.here();
}

// --- Sprites, sounds, video, data

void defineSprite(Movie& movie, int code, TagReader& body) {
    auto* sprite = create<SpriteCharacter>(movie, code, body);
    if (!sprite) return;
    // The sprite's own tags are not read here. They become its data, and byteCountsOf() in
    // movie.cpp gives their length as the size of the clip.
    sprite->frameCount = body.readU16();
    keepRest(*sprite, body);
}

void defineSound(Movie& movie, int code, TagReader& body) {
    auto* sound = create<SoundCharacter>(movie, code, body);
    if (!sound) return;
    constexpr uint8_t kMp3 = 2;
    sound->format = body.readU8();
    sound->sampleCount = body.readI32();
    // The upper four bits of the format name the codec: 0x2F >> 4 is 2, which is MP3. Only such a
    // sound has two more bytes before its data. They must be read before keepRest(), or the data
    // would begin too early.
    if (sound->format >> 4 == kMp3 && !body.atEnd()) sound->seekSamples = body.readI16();
    keepRest(*sound, body);
}

void defineVideo(Movie& movie, int code, TagReader& body) {
    auto* video = create<VideoCharacter>(movie, code, body);
    if (!video) return;
    video->frameCount = body.readU16();
    video->width = body.readU16();
    video->height = body.readU16();
    const uint8_t flags = body.readU8();
    video->smoothing = flags & 1;
    // The shift binds tighter than the mask, so this takes bits 1 to 3. Flags of 7 give a
    // deblocking of 3, and smoothing from bit 0.
    video->deblocking = flags >> 1 & 7;
    video->codec = body.readU8();
    // A video has no rectangle in its tag, so its bounds come from its size in pixels, with the
    // origin at 0. Its pictures follow in tags of their own.
    video->shapeBounds =
        video->edgeBounds = {0, video->width * kTwipsPerPixel, 0, video->height * kTwipsPerPixel};
}

void addVideoFrame(Movie& movie, int, TagReader& body) {
    auto* video = movie.dictionary.findAs<VideoCharacter>(body.readU16());
    uint16_t number = body.readU16();
    // Frame numbers start at 0, so with a frameCount of 10 the last one accepted is 9.
    if (!video || body.truncated || number >= video->frameCount) return;
    // The first data for a number stay, and a repeated number changes nothing. Numbers without a
    // tag are simply absent from the map.
    video->frames.try_emplace(number, body.here(), body.remaining());
}

void defineBinaryData(Movie& movie, int code, TagReader& body) {
    auto* binary = create<BinaryDataCharacter>(movie, code, body);
    if (!binary) return;
    // These four bytes lie between the id and the data, and are read just to get past them.
    body.readU32();
    keepRest(*binary, body);
}

// --- Assets

void exportAssets(Movie& movie, int, TagReader& body) {
    int count = body.readU16();
    // The count is only a claim. The loop also ends when the body does, and the names read until
    // then remain exported.
    for (int i = 0; i < count && !body.truncated; ++i) {
        uint16_t id = body.readU16();
        if (const char* name = body.readString()) movie.addExport(name, id);
    }
}

void importAssets(Movie& movie, int code, TagReader& body) {
    const char* url = body.readString();
    if (code == kTagImportAssets2) {
        constexpr uint32_t kDigestLength = 20;
        body.readU8();
        // A 1 in the second byte says that a digest follows. It has to be skipped, or the count
        // would be read from its first bytes.
        if (body.readU8() == 1) body.skipBytes(kDigestLength);
    }
    int count = body.readU16();
    std::vector<uint16_t> ids;
    for (int i = 0; i < count && !body.truncated; ++i) {
        uint16_t id = body.readU16();
        const char* name = body.readString();
        if (!name) break;
        // The alias takes the id at once, so later tags can refer to it before the import has
        // arrived. Movie::finishImport() gives it its target.
        auto* alias = movie.dictionary.create<AliasCharacter>(&movie, id, static_cast<uint16_t>(code));
        // The id already belongs to another character, which stays. The id is then not asked for
        // either.
        if (!alias) continue;
        alias->importName = name;
        ids.push_back(id);
    }
    // This must follow the loop: an import that cannot start is finished within this call, and
    // that goes through the aliases.
    if (url && !ids.empty()) movie.importCharacters(url, ids);
}

// --- The whole movie

// They hold for all movies of the player, so one that was loaded into another may only raise them.
void setScriptLimits(Movie& movie, int, TagReader& body) {
    constexpr int32_t kDefault = 15000, kLongest = 60000;
    const int32_t depth = body.readU16(), seconds = body.readU16();
    if (body.truncated) return;
    // Seconds become milliseconds: 20 gives 20000, 100 is cut to 60000, and 0 selects the default
    // of 15000.
    const int32_t timeout = seconds ? std::min(seconds * 1000, kLongest) : kDefault;
    Player& player = *movie.player;
    // The root movie may also lower the limits. If the timeout is 15000 and a loaded movie asks
    // for 10 seconds, it stays at 15000.
    player.scriptRun.maxScriptDepth =
        movie.isRoot() ? depth : std::max(player.scriptRun.maxScriptDepth, depth);
    player.scriptRun.scriptTimeout =
        movie.isRoot() ? timeout : std::max(player.scriptRun.scriptTimeout, timeout);
}

void readNamedFrames(std::vector<Movie::NamedFrame>& out, TagReader& body) {
    // A list that is missing altogether is empty and not damaged. The vector grows with the
    // entries that are really read, so a huge count reserves nothing.
    uint32_t count = body.atEnd() ? 0 : body.readV32();
    for (uint32_t i = 0; i < count && !body.truncated; ++i) {
        uint32_t frame = body.readV32();
        const char* name = body.readString();
        if (name) out.push_back({frame, name});
    }
}

void readScenesAndLabels(Movie& movie, int, TagReader& body) {
    // The first tag that brought any entry wins. A second would otherwise be appended to the same
    // lists.
    if (!movie.scenes.empty() || !movie.frameLabels.empty()) return;
    // Both lists have the same form, a count and then pairs of frame and name, and the scenes come
    // first.
    readNamedFrames(movie.scenes, body);
    readNamedFrames(movie.frameLabels, body);
}

// A movie that was published without a password may have nothing in them.
void passDebugTag(Movie& movie, int code, TagReader& body) {
    // All but kTagEnableDebugging1 are passed on only as long as no frame has been loaded.
    bool tooLate = code != kTagEnableDebugging1 && movie.framesLoaded() > 0;
    if (!tooLate) debug_calls::readTag(movie, code, body);
    // This keeps readDefinition() from reporting an empty or short one as damage.
    body.truncated = false;
}

using Handler = void (*)(Movie& movie, int code, TagReader& body);

// The table is indexed by tag code and built at compile time. Codes without an entry stay null,
// which readDefinition() takes as nothing to do. Where several codes share a handler, it tells
// them apart by its `code` argument.
struct Handlers {
    Handler byCode[kTagCodeCount] = {};

    constexpr Handlers() {
        byCode[kTagShape1] = byCode[kTagShape2] = byCode[kTagShape3] = byCode[kTagShape4] = defineShape;
        byCode[kTagMorphShape1] = byCode[kTagMorphShape2] = defineMorphShape;
        byCode[kTagJpegTables] = keepJpegTables;
        byCode[kTagJpegBitmap] = byCode[kTagImageBitmap] = byCode[kTagImageBitmapAlpha] = defineBitmap;
        byCode[kTagImageBitmapDeblock] = defineBitmap;
        byCode[kTagLosslessBitmap1] = byCode[kTagLosslessBitmap2] = defineBitmap;
        byCode[kTagButton1] = byCode[kTagButton2] = defineButton;
        byCode[kTagButtonColorTransforms] = addButtonColorTransforms;
        byCode[kTagButtonSounds] = addButtonSounds;
        byCode[kTagScalingGrid] = addScalingGrid;
        byCode[kTagFont1] = defineFont1;
        byCode[kTagFontInfo1] = byCode[kTagFontInfo2] = addFontInfo;
        byCode[kTagFont2] = byCode[kTagFont3] = defineFont2;
        byCode[kTagFontAlignZones] = addAlignmentZones;
        byCode[kTagFont4] = defineFont4;
        byCode[kTagStaticText1] = byCode[kTagStaticText2] = defineText<StaticTextCharacter>;
        byCode[kTagEditText] = defineText<EditTextCharacter>;
        byCode[kTagTextSettings] = addTextSettings;
        byCode[kTagSprite] = defineSprite;
        byCode[kTagSound] = defineSound;
        byCode[kTagVideo] = defineVideo;
        byCode[kTagVideoFrame] = addVideoFrame;
        byCode[kTagBinaryData] = defineBinaryData;
        byCode[kTagExportAssets] = exportAssets;
        byCode[kTagImportAssets1] = byCode[kTagImportAssets2] = importAssets;
        byCode[kTagScriptLimits] = setScriptLimits;
        byCode[kTagScenesAndLabels] = readScenesAndLabels;
        byCode[kTagEnableDebugging1] = byCode[kTagEnableDebugging2] = byCode[kTagDebugId] = passDebugTag;
    }
};
constexpr Handlers handlers;

}  // namespace

void readDefinition(Movie& movie, int code, TagReader& body) {
    if (code >= kTagCodeCount || !handlers.byCode[code]) return;
    // The handler moves the position, so the place for the report must be noted first.
    const uint32_t start = body.position;
    handlers.byCode[code](movie, code, body);
    if (body.truncated) reportDamagedTag(movie, code, start);
}
