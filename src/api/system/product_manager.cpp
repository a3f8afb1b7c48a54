/*
 * Lets scripts look up, launch and download a product by name. The constructor turns the name into
 * an optional Product, and while that is empty the other calls answer false. A download runs as a
 * request of its own: doDownload hands it to ProductRequest, and its outcome comes back as an
 * event on the script object that began it.
 */
#include "api/system/product_manager.h"

#include "api/events/error_events.natives.h"
#include "api/events/raise.h"
#include "api/system/product_manager.natives.h"
#include "player/core/player.h"
#include "security/storage/product_request.h"

namespace ork2 {
namespace {

// The base is built from *target.product, so the target must have a product. doDownload tests that
// before it makes one.
class Ork2ProductRequest final : public ProductRequest {
  public:
    Ork2ProductRequest(Player& player, SecurityContext& context, ProductManagerObject& target)
        : ProductRequest(player, context, *target.product), target_(&target) {}

  private:
    void onStatus(int result) override {
        PlayerVmCore& core = PlayerVmCore::of(target_->core());
        switch (result) {
            // Success and cancelling are plain events, while disk and verify failures carry an
            // error text. A result without a case here raises nothing.
            case kInstalled:
                dispatchEventOfType(*target_, core.name<"complete">());
                break;
            case kCancelled:
                dispatchEventOfType(*target_, core.name<"cancel">());
                break;
            case kDiskError:
                raiseError(core.name<"diskError">(), ErrorId::kSaveApplicationFailed);
                break;
            case kNoPanel:
                dispatchErrorEventById(*target_, ErrorId::kStageTooSmall);
                break;
            case kInvalid:
                raiseError(core.name<"verifyError">(), ErrorId::kInvalidDownload);
                break;
        }
    }

    void raiseError(String* type, ErrorId id) {
        // The event is built in a callback, which raiseEvent runs when it needs the event object.
        raiseEvent(*target_, type, nullptr, [&] {
            return constructEvent(*target_, IOErrorEventNatives::kClass, type, Flow::kAtTarget,
                                  target_->core().formatErrorMessage(id));
        });
    }

    const Member<ProductManagerObject> target_;
};

}  // namespace

void ProductManagerNatives::constructor(NativeCall&, ProductManagerObject* self, String* name) {
    Unwound<std::string> text(name ? name->toUTF8() : "");
    self->product = Product::named(*text);
}

bool ProductManagerNatives::get_running(NativeCall& call, ProductManagerObject* self) {
    return self->product && self->product->isRunning(*PlayerToplevel::of(call).player().globals);
}

bool ProductManagerNatives::get_installed(NativeCall& call, ProductManagerObject* self) {
    return self->product && self->product->isInstalled(*PlayerToplevel::of(call).player().globals);
}

bool ProductManagerNatives::launch(NativeCall& call, ProductManagerObject* self, String* parameters) {
    if (!self->product) return false;
    Unwound<std::string> text(parameters ? parameters->toUTF8() : "");
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Null and empty parameters stay distinct: launch(null) passes a null pointer, launch("") an
    // empty text.
    return self->product->launch(top.player(), &top.currentSecurityContext(),
                                 parameters ? text->c_str() : nullptr);
}

bool ProductManagerNatives::doDownload(NativeCall& call, ProductManagerObject* self, String* text,
                                       String* path) {
    Player& player = PlayerToplevel::of(call).player();
    // The download is made in the name of the root movie's context and not of the calling
    // script's, so without a root there is none.
    SecurityContext* const root = player.securityContextOfRoot();
    if (!self->product || !root) return false;
    auto request = std::make_unique<Ork2ProductRequest>(player, *root, *self);
    if (text) request->setParameter(text->toUTF8());
    // A refused path ends it here, and the unique_ptr frees the request before it was ever added.
    if (path && !request->setPath(path->toUTF8())) return false;
    return ProductRequest::add(std::move(request));
}

}  // namespace ork2
