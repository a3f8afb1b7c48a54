#pragma once

#include <memory>
#include <string>

#include "player/core/movie_targets.h"
#include "vm1/object/ork1_object.h"
#include "vm1/requester.h"

// Where the loads of the first machine's scripts go. Clips are named by their full path with "/" or by the
// name of their level, and found when the load begins.

// Whether a target's text names a level, and the running code may load into it. `place` is where that code or
// text is: in a guest "_level0" is the guest itself, and the text becomes its path, "/".
enum class LevelAccess { kNoLevel, kOpen, kClosed };
LevelAccess accessToLevel(Player& player, DisplayObject* place, CharBuffer& target);

// Settles who gets the reply to what the running code or a text's link asks for, by the request's target: a
// level does, and a clip where one is wanted. All else stays a command, or a page for the browser. False: the
// code may not ask for it.
struct WantedReply {
    bool toClip = false, isVariables = false;
};
bool aimRequest(Player& player, UrlRequest& request, DisplayObject* place, WantedReply wanted = {});

// By its full path. Null: there is none, or it may not be reached.
TimelineThread* findClip(const Requester& asker, const std::string& path);

// Around what listeners hear of a load that has failed. What they load into the same place stands in for that
// load, the last as always: it leaves the place to whatever else has been asked for since.
class FailedLoadScope {
  public:
    // What the load had put there, and then what has been loaded instead.
    struct Remains : GCRootRegion {
        Remains(GC* gc, TimelineThread* movie) : GCRootRegion(gc), movie(movie) {}
        Member<TimelineThread> movie;
    };

    FailedLoadScope(Player& player, TimelineThread* place, TimelineThread* failed);
    ~FailedLoadScope();
    FailedLoadScope(const FailedLoadScope&) = delete;
    FailedLoadScope& operator=(const FailedLoadScope&) = delete;

    TimelineThread* const place;  // as it is now
    const std::shared_ptr<Remains> remains;

  private:
    Player& player_;
    const FailedLoadScope* const around_;
};

// A movie or an image for a clip or a level.
class ClipTarget : public MovieTarget {
  public:
    ClipTarget(Player& player, const char* path);
    Place place() const override { return level_ ? MovieTarget::place() : Place::kMainMovie; }
    bool unload() override;

  protected:
    MovieThread* openMovie() override;

    const Requester asker_;
    const std::string path_;

  private:
    TimelineThread* findPlace() const;
    bool isTaken() const;
    MovieThread* openPlace();

    std::shared_ptr<FailedLoadScope::Remains> standsInFor_;  // null: for nothing, and it takes the place
};

// The listeners of a MovieClipLoader hear of the end of a load whose clip something else has taken, before
// further scripts run.
void tellOfBrokenLoads(Player& player);
void forgetBrokenLoads(const Player& player);

// A text that is handed over when all of it is there.
class TextTarget : public LoadTarget {
  public:
    explicit TextTarget(Player& player)
        : LoadTarget(player.gc, NavigationKind::kData, true), asker_(player) {}
    bool onProgress(const uint8_t* data, uint32_t count) override;

  protected:
    // In the encoding of the requester's texts. Variables may name their own.
    std::string decodedText(bool isVariables) const;

    const Requester asker_;
    std::string bytes_;
};

// Variables for a clip or a level.
class ClipVariablesTarget final : public TextTarget {
  public:
    ClipVariablesTarget(Player& player, const char* path);
    Place place() const override { return level_ < 0 ? Place::kInMovie : Place::kLevel; }
    bool onOpen() override;
    void onEnd(bool success) override;

  private:
    const std::string path_;
    const int32_t level_;  // negative: none
    TimelineThread* clip_ = nullptr;
};

// The text for an object's "onData": LoadVars, XML, style sheets.
class ObjectTextTarget final : public TextTarget {
  public:
    ObjectTextTarget(Player& player, Ork1Object* object);  // null: nobody wants it
    void onRefused(Refusal refusal) override;
    void onContentLength(int64_t length) override;
    bool onProgress(const uint8_t* data, uint32_t count) override;
    void onEnd(bool success) override;

  private:
    void setCount(const char* name, Ork1Atom value);
    void callOnData(const char* text);  // null: the load has failed

    Member<Ork1Object> object_;
};
