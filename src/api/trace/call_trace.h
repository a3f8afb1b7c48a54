#pragma once

#include "api/integration/core.h"
#include "vm2/exec/line_observer.h"

namespace ork2 {

// Writes or tells each call, and each line, while a script or the debugger wants that. Scripts hear all of
// the player's movies, so they can ask for it only under a debugger, and until that goes.
class CallTrace final : public ApiService, LineObserver {
  public:
    // As scripts number them. Any other number counts as what it is compared with.
    enum Level : int32_t { kMethods = 1, kMethodsWithArguments = 2, kLines = 3, kLinesWithArguments = 4 };

    using ApiService::ApiService;
    ~CallTrace() override;

    int32_t fileLevel() const { return fileLevel_; }
    int32_t listenerLevel() const { return listenerLevel_; }
    ScriptObject* listener() const { return listener_; }
    void setFileLevel(int32_t level);
    void setListenerLevel(int32_t level);
    void setListener(ScriptObject* function);  // null: none
    void stop();

  private:
    void entered(CallStackNode& node) override;
    void leaving(CallStackNode&) override {}
    void lineReached(CallStackNode& node) override;

    void update();
    template <class Tell>
    void alone(Tell tell);
    String* argumentsOf(const CallStackNode& node, int32_t level) const;
    void tellListener(const CallStackNode& node, int32_t line, String* arguments);
    PrintWriter& beginLine(std::string_view kind);

    int32_t fileLevel_ = 0, listenerLevel_ = 0;
    Member<ScriptObject> listener_;
    bool isAttached_ = false, wantsArguments_ = false;
    bool isBusy_ = false;  // what the trace itself runs is not traced
    const CallStackNode* lastNode_ = nullptr;
    int32_t lastLine_ = 0;
};

}  // namespace ork2
