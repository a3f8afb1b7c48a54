// A container that loads a movie or an image and shows it.
//
// What arrives goes into a movie whose root has no parent at first. That movie starts with a play step, never
// inside the call that loads it; its root becomes the content once it is constructed. Every event may begin
// another load, so after each the Loader asks whether `targetMovie` is still the same.
//
// A load may begin when the one before has come and not begun, in each frame even, or several times in one.
// That one is then overtaken: it becomes the content all the same, until the next has come.
#pragma once

#include "api/display/objects.h"
#include "memory/collected_list.h"

class MovieThread;

namespace ork2 {

class ApplicationDomainObject;
class LoaderInfoObject;

class LoaderObject final : public DisplayObjectContainerObject {
  public:
    LoaderObject(VTable* vtable, ScriptObject* prototype);
    ~LoaderObject() override;

    // The movie has the caller's rights until its header has arrived.
    MovieThread& beginLoad(const Url& url, ApplicationDomainObject& domain, double deblocking);
    void makeWay();  // for the next load: the one that runs is overtaken or given up
    void abandonLoad();
    void endWhatHasNotBegun();
    bool isLoadingFor(const MovieThread& section) const;  // by its wish
    bool isHandedOverBy(const MovieThread& section);
    void endLoading();  // for good: nobody will see what comes
    bool isOvertaken(const MovieThread& movie) const;
    void endOvertaken(MovieThread& movie);
    void endUnshown(MovieThread& movie);  // it has begun, and another load has come before it was the content
    bool expects(const MovieThread& movie) const { return &movie == targetMovie || isOvertaken(movie); }
    void bindApplicationDomain();  // when the header has arrived
    void reportProgress();

    void attachContent(DisplayObjectObject& loaded, MovieThread& movie);
    enum class Stop { kNo, kYes };
    void removeContent(Stop stop);
    void removeContentForNext();

    void contentDamaged(MovieThread& movie);  // that it has loaded

    // Each ends the load and sends "httpStatus", if one is known.
    void finish();
    void fail();
    void refuse(ErrorId why, const char* first, const char* second = nullptr);

    Member<LoaderInfoObject> contentLoaderInfo;
    Member<DisplayObjectObject> content;
    Member<MovieThread> targetMovie;  // of the load that runs, or null
    int32_t httpStatus = 0;           // 0: none
    bool transferFailed = false;
    void (*onInit)(LoaderObject&) = nullptr;  // for a text that shows the content between its words

  private:
    uint32_t indexOfOvertaken(const MovieThread& movie) const;
    bool isAboutToBegin() const;  // all has come, and its first frame has not run
    bool showsNewContent() const;
    void giveUp(MovieThread& movie);
    void updateBusy();
    bool mustTell(const String* event) const;
    void reportError(const MovieThread& movie, ErrorId why);

    Member<ApplicationDomainObject> applicationDomain_;
    CollectedList<Member<MovieThread>> overtaken_;  // the oldest first, each until its "complete"
    bool contentWasOvertaken_ = false;
};

// What the section has loaded, and others in it, and what shows nowhere: none of its scripts can show it now.
void endHiddenLoads(const MovieThread& section);

}  // namespace ork2
