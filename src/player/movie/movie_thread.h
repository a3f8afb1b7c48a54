#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "foundation/rect.h"
#include "foundation/url.h"
#include "player/movie/character_dictionary.h"
#include "player/movie/movie_bytes.h"
#include "player/movie/timeline_thread.h"

class AntialiasTableList;
class MovieInflater;
class Ork1ConstantPoolCache;
class SecurityContext;

// What a later subsystem keeps with a movie: debug information, an MP3 file's state, its side of the second
// script machine, the loader that asked for it.
struct MovieAttachment {
    virtual ~MovieAttachment() = default;
};

// A loaded movie: the bytes as they arrive, the definitions in them, and the main timeline.
//
// Feed it: setTotalBytes(), pushData() with pieces of any size, endData(), loadComplete(). Definitions are
// read as soon as their tag is complete; the timeline plays frames that are complete.
class MovieThread : public TimelineThread {
  public:
    // By the first bytes of what is loaded.
    enum ContentKind : uint8_t { kNothing = 0, kMovie = 1, kJpeg = 2, kPng = 16, kGif = 32 };

    enum FileAttribute : uint32_t {
        kUseNetwork = 0x01,
        kUseOrk2 = 0x08,
        kDirectBlit = 0x20,
        kUseGpu = 0x40,
    };

    static constexpr int32_t kGlobalLevel =
        15999;  // the movie that defines the first machine's built-in classes

    static MovieThread* create(Player* player);  // null when there is no memory
    explicit MovieThread(Player* player);
    ~MovieThread() override;

    // --- movie_stream.cpp: data arrives
    void setTotalBytes(int32_t total);  // -1: unknown
    void pushData(const uint8_t* bytes, uint32_t count);
    void endData();
    void loadComplete(bool success, int32_t version);
    void streamData(const uint8_t* bytes, uint32_t count);  // bytes of the movie format, without sniffing
    void onDataAvailable();                                 // shows the first frame when it has arrived
    void reset();                                           // empty again; the script object stays

    int32_t framesLoaded() const override { return framesLoaded_; }
    bool headerRead() const { return headerEnd_ != 0; }
    bool containsAddress(const uint8_t* p) const { return bytes && bytes->contains(p); }
    bool isVersion8OrLater() const;  // it, or the movie that it is loaded into
    bool isSecondMachine() const { return fileAttributes & kUseOrk2; }

    Character* findExport(const char* name);

    int32_t levelNumber = 0;
    Member<MovieThread> nextLevel;
    Member<MovieThread> parentMovie;  // that it was loaded into, or null

    std::shared_ptr<MovieBytes> bytes;  // null before the first byte of a movie
    int32_t totalBytes = -1;            // as announced by whoever loads it
    uint32_t bytesReceived = 0;         // as they came: of a compressed movie, compressed
    ContentKind contentKind = kNothing;
    uint8_t version = 0;         // of the header; 0 before it has arrived
    bool caseSensitive = false;  // names in its scripts: from version 7 on
    uint32_t fileAttributes = 0;
    Rect frameRect;                    // twips
    double frameRate = 12;             // a second
    double framePeriod = 1000.0 / 12;  // milliseconds

    Url url, initialUrl, loaderUrl;
    Member<SecurityContext> securityContext;

    CharacterDictionary dictionary;

    int32_t antialiasMode = 999;  // 0 off, 1 on, 999 default
    int32_t antialiasMaxLevel = 4;
    std::unique_ptr<MovieAttachment> attachment;

  private:
    TagReader definitions_;  // at the next tag whose definition has not been read
    uint32_t headerEnd_ = 0;
    int32_t framesLoaded_ = 0;
    std::unique_ptr<MovieInflater> inflater_;
};

// The movie's version; before its header has arrived that of the movie around it; 10 when nothing is known.
int getMovieVersion(const MovieThread* movie);
