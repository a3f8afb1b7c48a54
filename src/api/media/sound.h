// A sound of a movie, an MP3 file, or, with neither, what listeners for "sampleData" supply.
#pragma once

#include <memory>
#include <string>

#include "api/events/dispatcher.h"
#include "api/integration/toplevel.h"
#include "media/sound/id3_reader.h"

class SoundData;
class SoundExtractor;

namespace ork2 {

class SoundObject final : public EventDispatcherObject {
  public:
    SoundObject(VTable* vtable, ScriptObject* prototype);  // takes the sound that its class is linked to
    ~SoundObject() override;

    void endLoad();                                   // what has come is all
    bool checkReadable(const char* operation) const;  // as PlayerToplevel::checkAccess

    std::shared_ptr<SoundData> data;  // or null
    std::unique_ptr<SoundExtractor> extractor;
    Member<SecurityContext> owner;  // or null: whoever plays it
    Member<Movie> movie;            // that defines it, or null

    // Of a file
    std::string requestedUrl, url;  // before and after redirects
    Id3Collector id3;
    int64_t bytesLoaded = 0, bytesTotal = 0;
    double bufferTime = 1000;
    bool checksPolicyFile = false;
    bool isLoading = false;
    bool wasStopped = false;  // by a script, and has not been played since
};

}  // namespace ork2
