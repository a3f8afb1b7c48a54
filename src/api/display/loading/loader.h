// A container that loads a movie or an image and shows it.
//
// What arrives goes into a movie whose root has no parent at first. That movie starts with a play step, never
// inside the call that loads it; its root becomes the content once it is constructed. Every event may begin
// another load, so after each the Loader asks whether `targetMovie` is still the same.
#pragma once

#include "api/display/objects.h"

class MovieThread;

namespace ork2 {

class ApplicationDomainObject;
class LoaderInfoObject;

class LoaderObject final : public DisplayObjectContainerObject {
  public:
    LoaderObject(VTable* vtable, ScriptObject* prototype);
    ~LoaderObject() override;

    // Gives up the load that runs. The movie has the caller's rights until its header has arrived.
    MovieThread& beginLoad(const Url& url, ApplicationDomainObject& domain, double deblocking);
    void abandonLoad();
    bool isAboutToBegin() const;          // all has come, and its first frame has not run
    void endUnshown(MovieThread& movie);  // it has begun, and another load has come before it was the content
    void bindApplicationDomain();         // when the header has arrived
    void reportProgress();

    void attachContent(DisplayObjectObject& loaded);
    enum class Stop { kNo, kYes };
    void removeContent(Stop stop);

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
    bool mustTell(const String* event) const;
    void reportError(const MovieThread& movie, ErrorId why);

    Member<ApplicationDomainObject> applicationDomain_;
};

}  // namespace ork2
