#pragma once

#include <cstdint>

#include "foundation/host_name.h"
#include "foundation/url.h"
#include "memory/root_region.h"
#include "net/io/http_header_block.h"
#include "security/navigation.h"

class Movie;

// Where the reply to a request goes: a movie, a script's object, a sound, a policy file.
//
// To load something, derive from it, put it into a UrlRequest with the URL and the caller's context, and hand
// that to Player::submitRequest(). The player makes the checks and calls, on the script thread and never
// inside a script,
//
//     onRefused()   or   onOpen()  [onResponse()  [onContentLength()]  onProgress()...]  onEnd()
//
// and then destroys the target. When the player is reset or `movie` goes away, it is destroyed with no
// further call but onMovieGone(). Make it with `new`: what its fields name stays alive.
class LoadTarget : public GCRootRegion {
  public:
    // `readsData`: scripts get to see the bytes, so another site must allow it by a policy file.
    LoadTarget(GC* gc, NavigationKind kind, bool readsData)
        : GCRootRegion(gc), kind(kind), readsData(readsData) {}

    enum Refusal { kBySandbox, kByPolicy, kOfHeaders };  // the last also for files in the body
    virtual void onRefused(Refusal) { onEnd(false); }
    // Instead of all others, for an empty URL. False: it has no such thing.
    virtual bool unload() { return false; }
    virtual bool onOpen() { return true; }  // false: nothing is loaded, and nothing more is called
    virtual void onResponse() {}            // `url`, `statusCode` and `headers` are final
    virtual void onContentLength(int64_t /*length*/) {}
    virtual bool onProgress(const uint8_t* data, uint32_t count) = 0;  // false: as for onOpen()
    virtual void onEnd(bool success) = 0;
    virtual void onMovieGone() {}                    // scripts may be running; it runs none
    virtual bool isWanted() const { return true; }   // asked again and again. False: as for onOpen()
    virtual bool isImport() const { return false; }  // another movie takes it for a part of its own
    virtual bool hasRoom() const { return true; }    // likewise. False: a server waits with the rest
    // Which movie the reply belongs to. The main one takes the place of all that is there, and the levels
    // beside it are for its successor.
    enum class Place { kInMovie, kMainMovie, kLevel };
    virtual Place place() const { return Place::kInMovie; }

    const NavigationKind kind;
    const bool readsData;
    Movie* movie = nullptr;  // that the load is for, or null; set it by the end of onOpen()

    // Filled in by the stream.
    Url initialUrl, url;     // as asked for, and after redirects
    int32_t statusCode = 0;  // 0 without a response, and for files
    HttpHeaderBlock headers;
    IpAddress peerAddress;  // of the server
};
