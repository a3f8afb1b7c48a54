/*
 * Remembers which security context registered each callback name. Player holds the one bridge, and
 * addCallback() alone changes its map.
 */
#include "net/io/external_interface.h"

#include "player/core/player.h"
#include "security/context.h"

struct ExternalInterfaceBridge::Callback : GCRootRegion {
    Callback(GC* gc, SecurityContext& owner) : GCRootRegion(gc), owner(&owner) {}

    Member<SecurityContext> owner;
};

ExternalInterfaceBridge& ExternalInterfaceBridge::of(Player& player) {
    if (!player.externalInterface)
        player.externalInterface = std::make_shared<ExternalInterfaceBridge>(player);
    return *player.externalInterface;
}

ExternalInterfaceBridge::ExternalInterfaceBridge(Player& player) : player_(player) {}
ExternalInterfaceBridge::~ExternalInterfaceBridge() = default;

SecurityContext* ExternalInterfaceBridge::addCallback(const std::string& name, SecurityContext& caller) {
    // A new name gets an empty entry here, so it is granted without a check.
    std::unique_ptr<Callback>& callback = callbacks_[name];
    // Whoever may access the present owner takes the name over; a refused caller changes nothing.
    if (callback && !caller.canAccess(callback->owner)) return callback->owner;
    callback = std::make_unique<Callback>(player_.gc, caller);
    return nullptr;
}
