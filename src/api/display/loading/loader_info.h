// What scripts know of a loaded movie or image, and where the events of its load go.
//
// A Loader has one for all its loads; any other movie gets one of its own. A movie that has been unloaded
// still names its Loader's, which has forgotten it, so everything that a movie reports names the movie.
#pragma once

#include <utility>

#include "api/events/dispatcher.h"

class MovieThread;
class SecurityContext;

namespace ork2 {

class ApplicationDomainObject;
class DisplayObjectObject;
class LoaderObject;

class LoaderInfoObject final : public EventDispatcherObject {
  public:
    LoaderInfoObject(VTable* vtable, ScriptObject* prototype);
    ~LoaderInfoObject() override;

    // Null for a movie of the first machine that no Loader has loaded. May throw.
    static LoaderInfoObject* of(MovieThread& movie);
    static LoaderInfoObject* ifMade(const MovieThread& movie);

    void reset();  // for the next load

    // --- From the movie, in this order; but its data may end at any time

    void opened(MovieThread& from);  // it has its header and its own rights
    void dataArrived(MovieThread& from);
    void rootConstructed(DisplayObjectObject& root);
    void rootFailed(MovieThread& from);  // instead: its constructor has thrown, and nothing follows
    void firstFrameDone(MovieThread& from);
    void dataEnded(MovieThread& from);
    void overtakenDone(MovieThread& from);  // its first frame, though the next load has begun

    void progressTold();                             // to all who listen now
    bool hasStarted() const { return hasStarted_; }  // the load: "init" has been sent
    DisplayObjectObject* content() const;
    SecurityContext* loaderContext() const;
    SecurityContext* contentContext() const;  // null until the constructor of a Loader's content runs

    Member<MovieThread> movie;
    Member<LoaderObject> loader;
    Member<ApplicationDomainObject> applicationDomain;
    Member<EventDispatcherObject> sharedEvents;
    bool ready = false;  // "init" has been sent
    int32_t width = 0, height = 0;

  private:
    bool hidesForeignListeners() const override { return true; }
    void invokeListeners(EventObject& event) override;
    bool isCurrent(const MovieThread& from) const;
    void endLoad();
    void tellInit(MovieThread& from);
    void tellComplete();
    void tellSectionOfProgress(const MovieThread& from);

    bool hasStarted_ = false, hasAllData_ = false;  // of the load; unlike the others they outlast an unload
    bool completeIsDue_ = false;
    std::pair<uint32_t, int32_t> reported_;  // of the bytes, and how many there are
    Member<ListenerList> informed_;          // of them, by a Loader
    bool onlyNewHear_ = false;               // the event that is on its way
};

}  // namespace ork2
