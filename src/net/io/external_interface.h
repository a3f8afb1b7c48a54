#pragma once

#include <map>
#include <memory>
#include <string>

class Player;
class SecurityContext;

// The player's side of calls between movies and a page around them, for both machines.
//
// No page surrounds this player: calls out have no answer, and no callback is ever called. What scripts can
// still see is whose name a callback's is. Callers ask checkScriptAccess() first. It goes with the player's
// movie.
class ExternalInterfaceBridge {
  public:
    static ExternalInterfaceBridge& of(Player& player);  // made on first use

    explicit ExternalInterfaceBridge(Player& player);
    ~ExternalInterfaceBridge();

    // Null: the name is the caller's now. Else who has it, and may not be accessed by the caller.
    SecurityContext* addCallback(const std::string& name, SecurityContext& caller);

    bool scriptSent = false;  // the page's half of the bridge is offered once

  private:
    struct Callback;

    Player& player_;
    std::map<std::string, std::unique_ptr<Callback>> callbacks_;
};
