// What the machine tells a debugger, when the embedding has installed one in OrkCore::debugger.
#pragma once

namespace ork2 {

class CallStackNode;
class Exception;

class Debugger {
  public:
    // Called before the jump, while the thrower's frames stand. True: do not report this exception again.
    virtual bool filterException(Exception* exception, bool willBeCaught) = 0;
    // The innermost method has come to the line that its node names, or to a `bkpt` instruction.
    virtual void debugLine(CallStackNode&) {}
    virtual void breakpoint() {}

  protected:
    ~Debugger() = default;
};

}  // namespace ork2
