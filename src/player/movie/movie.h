#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "foundation/geometry/rect.h"
#include "foundation/url.h"
#include "player/movie/character_dictionary.h"
#include "player/movie/movie_bytes.h"
#include "player/movie/timeline.h"

class Ork1CodeCache;
struct AntialiasTableList;
class SecurityContext;
class StringHashTable;
struct z_stream_s;

// What a subsystem keeps with a movie: debug information, an MP3 file's state.
struct MovieAttachment {
    virtual ~MovieAttachment() = default;
};

// A loaded movie: the bytes as they arrive, the definitions in them, and the main timeline.
//
// Whoever loads it calls setTotalBytes(), pushData() with pieces of any size, endData() and loadComplete().
// Definitions are read as soon as their tag has arrived, frames run when they are complete. The first frame
// runs by itself, and the scripts that it queues right after it.
class Movie : public Timeline {
  public:
    // By the first bytes of what is loaded.
    enum ContentKind : uint8_t { kNothing = 0, kMovie = 1, kJpeg = 2, kMp3 = 4, kPng = 16, kGif = 32 };

    enum FileAttribute : uint32_t {
        kUseNetwork = 0x01,
        kUseOrk2 = 0x08,
        kDirectBlit = 0x20,
        kUseGpu = 0x40,
    };

    static constexpr int32_t kGlobalLevel =
        15999;  // the movie that defines the first machine's built-in classes

    static Movie* create(Player* player);  // null when there is no memory
    explicit Movie(Player* player);
    ~Movie() override;

    // --- movie_stream.cpp: data arrives
    void setTotalBytes(int32_t total);  // -1: unknown
    void pushData(const uint8_t* data, uint32_t count);
    void endData();
    void loadComplete(bool success);
    bool hasEnded() const { return ended_; }  // nothing more will arrive
    bool hasFailed() const { return failed_; }
    // Its first bytes are there, and begin neither a movie nor a picture.
    bool isOtherContent() const { return contentKind == kNothing && bytesReceived && !headCount_; }

    // For bytes that are known to be a movie's: pushData() finds out what arrives.
    void streamData(const uint8_t* data, uint32_t count);
    void onDataAvailable();  // reads what streamData() has added

    // Its first frame runs as soon as it has arrived, unless one of these lets it wait: until its loader or a
    // debugger has heard of it, or until its scripts find all of it.
    void startWithStep();
    void startWhenComplete() { start_ = Start::kWhenComplete; }
    bool awaitsStep() const;  // it is there, and starts with the next one
    void startIfReady();

    // --- movie.cpp
    void lendTo(SecurityContext* loader);  // whose scripts may use the empty movie
    void leaveStage();                     // its loads and timers end
    void reset();                          // empty, for another movie; the script object stays
    int32_t framesLoaded() const override { return framesLoaded_; }
    int32_t framesArrived() const override { return framesLoaded_ + lookAhead().frames; }
    bool headerRead() const { return opened_; }
    bool containsAddress(const uint8_t* p) const { return bytes && bytes->contains(p); }
    bool usesOrk2() const { return fileAttributes & kUseOrk2; }
    bool isRoot() const;
    Movie* movieAround() const;  // also of one that fills a level; null: it is the root

    Character* findExport(const char* name) const;
    Character* characterOfClass(const char* name);  // of the second script machine; null: none
    Character* emptySpriteCharacter();              // that its clips without content share
    Character* emptyShapeCharacter();               // the same for the shapes that scripts draw into
    Character* emptyButtonCharacter();              // and for the buttons that they make
    // Names stay in the movie's bytes. A character may have several, and get them before it is defined.
    void addExport(const char* name, uint16_t id);
    std::span<const char* const> exportNamesOf(const Character& character) const;  // the newest last

    // A font by its name (without case) and style: FontCharacter's kBold and kItalic, and kShiftJis. Those of
    // tag 91 serve another text engine than the others.
    FontCharacter* findFont(const char* name, uint8_t style, bool ofTag91) const;

    // --- imports.cpp: characters of other movies. Frames behind an import wait until it has finished.
    void importCharacters(const char* url, const std::vector<uint16_t>& ids);
    void finishImport(Movie* source);  // null: it could not be loaded
    bool isImporting() const { return !importedIds_.empty(); }
    void handToImporter();   // when its load has ended
    Member<Movie> importer;  // that this movie is loaded for, or null

    int32_t levelNumber = 0;
    Member<Movie> nextLevel;
    Member<Movie> parentMovie;  // that it was loaded into, or null
    // Whose classes it shares: the outermost movie's of its site, around or importing it. Copies of a guest
    // in another site's page of the first script machine share those of the first copy. Null: it has its own.
    Member<Movie> home;
    Member<GCRefCounted> classLibrary;  // of the second script machine, for all movies with this home

    int32_t totalBytes = -1;     // as announced by whoever loads it
    uint32_t bytesReceived = 0;  // as they came: of a compressed movie, compressed
    ContentKind contentKind = kNothing;
    uint8_t version = 0;         // of the header; 0 before it has arrived
    bool caseSensitive = false;  // names in its scripts: from version 7 on
    uint32_t fileAttributes = 0;
    Rect frameRect;                    // twips
    double frameRate = 12;             // a second
    double framePeriod = 1000.0 / 12;  // milliseconds

    Url url, initialUrl, loaderUrl;
    Member<SecurityContext> securityContext;
    // Whose rights it gets with its header: those of its address, those of the loader that has lent it its
    // own, or the player's.
    enum class Rights : uint8_t { kOwn, kImported, kFromBytes, kPlayers } rights = Rights::kOwn;
    uint16_t deblocking = 0;         // 8.8; for a JPEG file
    Member<GCFinalizable> loadNews;  // LoadNews of the MovieClipLoader that has loaded it, or null
    uint32_t loadNumber = 0;         // among what scripts of the first machine have loaded; 0: something else

    CharacterDictionary dictionary;
    const uint8_t* jpegTables = nullptr;  // for the bitmaps of tag 6
    uint32_t jpegTablesLength = 0;

    std::vector<FontCharacter*> fonts;

    // Of the main timeline, in frame order.
    struct NamedFrame {
        uint32_t frame;
        const char* name;  // in the movie's bytes
    };
    std::vector<NamedFrame> scenes, frameLabels;

    static constexpr int32_t kDefaultAntialiasMode = 999;
    int32_t antialiasMode = kDefaultAntialiasMode;  // else 0 off, 1 on
    int32_t antialiasMaxLevel = 4;
    std::shared_ptr<AntialiasTableList> antialiasTables;  // that its scripts have set, or null
    std::unique_ptr<MovieAttachment> attachment;
    Member<Ork1CodeCache> codeCache;  // of its actions, or null

    // --- For the second script machine
    struct CodeTag {
        int code;
        TagReader body;
    };
    std::vector<CodeTag>
        arrivedCode;  // bytecode and class links of whole frames, until the machine takes them
    Member<GCFinalizable> codeContext;  // or null
    Member<GCRefCounted> loaderInfo;    // or null

  private:
    struct ImportedMovie {  // collected; keeps the characters that aliases stand for
        Member<Movie> source;
        Member<ImportedMovie> next;
    };
    struct EndInflate {
        void operator()(z_stream_s* stream) const;
    };

    enum class Start : uint8_t { kAtOnce, kWithStep, kWhenComplete };

    void recognize();
    void takeContent(const uint8_t* data, uint32_t count);
    bool readFileHeader();
    void inflateData(const uint8_t* data, uint32_t count);
    void appendData(const uint8_t* data, uint32_t count);
    bool openMovie();
    SecurityContext* ownRights() const;
    Movie* findHome(const SecurityContext& own) const;
    bool readFileAttributes(TagReader tags);
    void readDefinitions();
    struct Ahead {
        int32_t frames = 0;
        bool breaksOff = false;
    };
    Ahead lookAhead() const;  // at what waits for an import
    void setKnownEnd(uint32_t end);
    void endPicture();

    TagReader definitions_;             // at the next tag whose definition has not been read
    std::vector<CodeTag> codeOfFrame_;  // that is still arriving
    uint8_t head_[8];                   // of the data, until its kind is known
    uint8_t headCount_ = 0;
    bool opened_ = false, ended_ = false, failed_ = false;
    bool dataEnded_ = false;  // the movie's own end, or damage
    bool definitionsEnded_ = false;
    bool loading_ = false;  // listed by the display list
    Start start_ = Start::kAtOnce;
    int32_t framesLoaded_ = 0;
    std::unique_ptr<z_stream_s, EndInflate> inflater_;
    std::vector<uint8_t> image_;  // a JPEG, PNG or GIF file, as far as it has arrived
    std::unique_ptr<StringHashTable> exports_;
    std::unordered_map<uint16_t, std::vector<const char*>> exportNames_;
    const char* importUrl_ = nullptr;
    std::vector<uint16_t> importedIds_;  // of the import that is under way
    Member<ImportedMovie> importedMovies_;
};

// How much of what a clip shows has arrived; a sprite is there as a whole.
struct ByteCounts {
    int64_t loaded, total;  // 0 while unknown
};
ByteCounts byteCountsOf(const Timeline& clip);

// The movie's version; before its header has arrived that of the movie around it; 10 when nothing is known.
inline int getMovieVersion(const Movie* movie) {
    for (; movie; movie = movie->parentMovie) {
        if (movie->version) return movie->version;
    }
    return 10;
}
