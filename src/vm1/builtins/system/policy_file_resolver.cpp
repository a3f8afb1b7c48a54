#include "player/core/script_run.h"
#include "security/load_request.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// System.security.PolicyFileResolver: tells its listeners whether a URL may be read, without loading it.
namespace {

class Question final : public LoadRequest {
  public:
    Question(Ork1Object& resolver, const char* url)
        : LoadRequest(resolver.player(), *resolver.securityContext, url), resolver_(&resolver), url_(url) {}

    void onResolved(bool allowed) override {
        {
            const CalleeRights rights(player, &context);
            Ork1Machine& machine = *player.ork1;
            const Ork1Atom url = machine.text(url_.c_str(), context.version);
            machine.broadcastMessage(
                resolver_, machine.makeName(allowed ? "onResolveSuccess" : "onResolveFailure"), &url, 1);
        }
        if (!player.scriptRun.scriptDepth) player.runQueuedScripts();
    }

  private:
    Member<Ork1Object> resolver_;
    const std::string url_;
};

void resolve(Ork1NativeCall& call) {
    Ork1Object* const resolver = call.thisValue.isObject() ? call.thisValue.object() : nullptr;
    if (!call.argument(0).isText() || !resolver || !resolver->securityContext) return;
    // The answer tells of the rights of the resolver's movie.
    if (!call.machine().canAccessObject(resolver, Access::kUse)) return;
    const OwnedText url = call.machine().toCString(call.arguments[0]);
    if (url) checkLoadRequest(std::make_unique<Question>(*resolver, url.get()));
}

constexpr Ork1NativeMethod kMethods[] = {{0, resolve}};

}  // namespace

const Ork1NativeClass policyFileResolverClass{15, kMethods};
