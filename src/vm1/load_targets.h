#pragma once

#include <string>

#include "memory/collected_list.h"
#include "player/core/movie_targets.h"
#include "vm1/object/ork1_object.h"
#include "vm1/requester.h"

// Where the loads of the first machine's scripts go. Clips are named by their full path with "/" or by the
// name of their level, and found when the load begins.

// Whether a target's text names a level, and the running code may load into it. `place` is where that code or
// text is: in an old guest "_level0" is the guest itself, and the text becomes its path, "/".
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
Timeline* findClip(const Requester& requester, const std::string& path);

class ClipTarget;

// Of several loads into one place the one that was asked for last stays there, whichever comes first. They
// are numbered, and what they bring keeps the number. What listeners load instead of something that has
// failed has the number of that.
struct ClipLoads final : GCRootRegion {
    explicit ClipLoads(GC* gc) : GCRootRegion(gc), broken(gc) {}
    struct Failure {
        const Timeline* place = nullptr;
        uint32_t number = 0;
    };

    uint32_t count = 0;                           // that were asked for
    Failure failure;                              // of which listeners hear now
    const ClipTarget* taker = nullptr;            // whose movie takes the place of another now
    CollectedList<Member<GCFinalizable>> broken;  // the LoadNews of those whose listeners don't know it yet
};

// A movie or an image for a clip or a level. `loader`: a MovieClipLoader, or null.
class ClipTarget : public MovieTarget {
  public:
    ClipTarget(Player& player, const char* path, Ork1Object* loader = nullptr);
    Place place() const override { return level_ ? MovieTarget::place() : Place::kMainMovie; }
    bool unload() override;

  protected:
    Movie* openMovie() override;

    // The movie that has asked for this load has ended it: by the next one of the same loader, or an unload.
    bool isGivenUp() const;

    const Requester requester_;
    const std::string path_;
    const Member<Ork1Object> loader_;
    const uint32_t number_;

  private:
    Timeline* findPlace() const;
    uint32_t chooseNumber() const;
    bool isTaken() const;
    Movie* openPlace();

    bool unloads_ = false;
};

// The listeners of a MovieClipLoader hear of the end of a load whose clip something else has taken, before
// further scripts run.
void tellOfBrokenLoads(Player& player);

// A text that is handed over when all of it is there.
class TextTarget : public LoadTarget {
  public:
    explicit TextTarget(Player& player)
        : LoadTarget(player.gc, NavigationKind::kData, true), requester_(player) {}
    bool onProgress(const uint8_t* data, uint32_t count) override;

  protected:
    // In the encoding of the requester's texts. Variables may name their own.
    std::string decodedText(bool isVariables) const;

    const Requester requester_;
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
    Timeline* clip_ = nullptr;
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
