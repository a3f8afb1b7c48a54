// What scripts know of a loaded movie or image, and where the events of its load go.
//
// A Loader has one for all its loads; any other movie gets one of its own. A movie that has been unloaded
// still names its Loader's, which has forgotten it, so everything that a movie reports names the movie.
#pragma once

#include "api/events/dispatcher.h"

class Movie;
class SecurityContext;

namespace ork2 {

class DisplayObjectObject;
class LoaderObject;
struct Load;

class LoaderInfoObject final : public EventDispatcherObject {
  public:
    LoaderInfoObject(VTable* vtable, ScriptObject* prototype);
    ~LoaderInfoObject() override;

    // Null for a movie of the first machine that no Loader has loaded. May throw.
    static LoaderInfoObject* of(Movie& movie);
    static LoaderInfoObject* ifMade(const Movie& movie);

    // --- From the movie, in this order; but its data may end at any time

    void opened(Movie& from);  // it has its header and its own rights
    void dataArrived(Movie& from);
    void rootConstructed(DisplayObjectObject& root);
    void rootFailed(Movie& from);  // instead: its constructor has thrown, and nothing follows
    void firstFrameDone(Movie& from);
    void dataEnded(Movie& from);

    void progressTold(Load& load);  // to all who listen now
    Movie* movie() const;           // null: it shows no load
    bool isReady() const;           // "init" has been sent
    DisplayObjectObject* content() const;
    SecurityContext* loaderContext() const;
    SecurityContext* contentContext() const;  // null until the constructor of a Loader's content runs

    Member<LoaderObject> loader;
    Member<Load> load;  // that it shows: the last one that was asked for or told
    Member<EventDispatcherObject> sharedEvents;

  private:
    bool hidesForeignListeners() const override { return true; }
    void invokeListeners(EventObject& event) override;
    Load* loadOf(const Movie& from) const;  // null: it is over
    void tellInit(Load& begun);
    void tellEnd(Load& done);
    void tellSectionOfProgress(const Load& done);

    bool onlyNewHear_ = false;  // the event that is on its way
};

}  // namespace ork2
