#include "security/product.h"
#include "security/asset_cache.h"
#include "security/scoped_context.h"
#include "security/storage/product_request.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// System.Product: companion programs; and AssetCache: the signed components of movies.
namespace {

class Ork1ProductRequest final : public ProductRequest {
  public:
    Ork1ProductRequest(Ork1Object& target, SecurityContext& context, Product product)
        : ProductRequest(target.player(), context, std::move(product)), target_(&target) {}

  private:
    void onStatus(int result) override {
        const char* const code = result == kInstalled   ? "Download.Complete"
                                 : result == kCancelled ? "Download.Cancelled"
                                                        : "Download.Failed";
        const AllRights notThePanels(player);
        const CalleeRights rights(player, target_->securityContext);
        Ork1Object* const info = player.ork1->newPlainObject();
        if (!info) return;
        info->setStringMemberByName("code", code);
        info->setNumberMemberByName("level", result);
        player.ork1->callHandler(target_, "onStatus", {Ork1Atom::rawObject(info)});
        player.runQueuedScripts();
    }

    const Member<Ork1Object> target_;
};

std::optional<std::string> textOf(Ork1NativeCall& call, uint32_t argument) {
    if (!call.argument(argument).isText()) return std::nullopt;
    const OwnedText text = call.machine().toCString(call.argument(argument));
    return text ? std::optional<std::string>(text.get()) : std::nullopt;
}

std::optional<Product> productOf(Ork1NativeCall& call, uint32_t argument) {
    const std::optional<std::string> name = textOf(call, argument);
    return name ? Product::named(*name) : std::nullopt;
}

void isRunning(Ork1NativeCall& call) {
    const std::optional<Product> product = productOf(call, 0);
    call.result = Ork1Atom::boolean(product && product->isRunning(*call.player.globals));
}

void isInstalled(Ork1NativeCall& call) {
    const std::optional<Product> product = productOf(call, 0);
    call.result = Ork1Atom::boolean(product && product->isInstalled(*call.player.globals));
}

void launch(Ork1NativeCall& call) {
    const std::optional<Product> product = productOf(call, 0);
    const OwnedText arguments = call.machine().toCString(call.argument(1));
    const bool hasArguments = arguments && std::string_view(arguments.get()) != "null" && textOf(call, 1);
    call.result = Ork1Atom::boolean(
        product && product->launch(call.player, call.asker(), hasArguments ? arguments.get() : nullptr));
}

// For an object that hears "onStatus": the product, a text for the panel, a path on the server.
void download(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    const std::optional<Product> product = productOf(call, 1);
    SecurityContext* const root = call.player.securityContextOfRoot();
    Ork1Object* const target = call.openObject(call.argument(0));
    if (!product || !root || !target) return;
    auto request = std::make_unique<Ork1ProductRequest>(*target, *root, *product);
    if (const std::optional<std::string> text = textOf(call, 2)) request->setParameter(*text);
    if (const std::optional<std::string> path = textOf(call, 3); path && !request->setPath(*path)) return;
    call.result = Ork1Atom::boolean(ProductRequest::add(std::move(request)));
}

void purge(Ork1NativeCall& call) {
    if (call.isByPlayersOwn()) AssetCache::of(call.player).enforceLimit();
}

void getDiskUsage(Ork1NativeCall& call) {
    if (call.isByPlayersOwn())
        call.result = call.machine().number(double(AssetCache::of(call.player).usedSize()));
}

constexpr Ork1NativeMethod kProductMethods[] = {{0, isRunning}, {1, isInstalled}, {2, launch}, {3, download}};
constexpr Ork1NativeMethod kCacheMethods[] = {{206, purge}, {207, getDiskUsage}};

}  // namespace

const Ork1NativeClass assetCacheClass{2401, kCacheMethods};
const Ork1NativeClass productClass{2201, kProductMethods};
