// A container that loads a movie or an image and shows it.
//
// What arrives goes into a movie whose root has no parent at first. That movie starts with a play step, never
// inside the call that loads it; its root becomes the content once it is constructed. Every event may begin
// another load, so after each the Loader asks whether the same one still runs.
//
// A load may begin when the one before has come and not begun, in each frame even, or several times in one.
// That one is then overtaken: it becomes the content all the same, until the next has come.
#pragma once

#include "api/display/loading/load.h"

namespace ork2 {

class LoaderInfoObject;

class LoaderObject final : public DisplayObjectContainerObject {
  public:
    LoaderObject(VTable* vtable, ScriptObject* prototype);
    ~LoaderObject() override;

    // --- Loads. They run until end(), which tells nobody.

    // The movie has the caller's rights until its header has arrived.
    Load& beginLoad(const Url& url, ApplicationDomainObject& domain, double deblocking);
    void makeWay();                        // for the next one: the one that runs is overtaken or ends
    Load* find(const Movie& movie) const;  // null: none that runs
    Load* newest() const;                  // null: none runs, but those that are overtaken
    void end(Load& load);                  // what has not begun never will
    void endWhatHasNotBegun();
    bool isLoadingFor(const Movie& section) const;  // by its wish
    bool isHandedOverBy(const Movie& section);
    void endForGood();                       // nobody will see what comes, or has begun
    void bindApplicationDomain(Load& load);  // when the header has arrived
    void reportProgress(Load& load);

    // Each ends the load and sends "httpStatus", if one is known.
    void finish(Load& load);
    void fail(Load& load);
    void refuse(Load& load, ErrorId why, const char* first, const char* second = nullptr);

    // --- The content

    void begin(Load& load, DisplayObjectObject& root);  // it is constructed
    void stopUnshown(Movie& movie);                     // constructed, when its load has ended
    enum class Stop { kNo, kYes };
    void unload(Stop stop);
    void removeContentForNext();
    void contentDamaged(Movie& movie);  // that it has loaded

    Member<LoaderInfoObject> contentLoaderInfo;
    Member<DisplayObjectObject> content;
    void (*onInit)(LoaderObject&) = nullptr;  // for a text that shows the content between its words

  private:
    uint32_t indexOf(const Load& load) const;
    bool runs(const Load& load) const { return indexOf(load) < loads_.size(); }
    void passOver(Load& load);
    bool showsNewContent() const;
    void removeContent(Stop stop);
    void forget(Load& load);
    void updateBusy();
    bool mustTell(const String* event) const;
    void reportError(const Movie& movie, ErrorId why);

    CollectedList<Member<Load>> loads_;  // that run, the newest last
    Member<Load> shown_;                 // whose content it is
};

const Movie* movieOf(const DisplayObject& object);  // that has placed or made it

// What the section has loaded, and others in it, and what shows nowhere: none of its scripts can show it now.
void endHiddenLoads(const Movie& section);

}  // namespace ork2
