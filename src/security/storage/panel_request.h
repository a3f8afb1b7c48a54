#pragma once

#include <string>

#include "memory/root_region.h"
#include "player/core/player.h"
#include "security/context.h"
#include "vm1/object/ork1_atom.h"

// What the settings panel is opened for: a question to the user, or the settings that he wants to see.
class PanelRequest : public GCRootRegion {
  public:
    // By the numbers that the panel's movie knows.
    enum class Topic { kSettings = 0, kStorage = 1, kDevices = 2, kInstallation = 3, kDomains = 5 };

    PanelRequest(Player& player, SecurityContext& context, Topic topic)
        : GCRootRegion(player.gc), player(player), context(&context), topic(topic) {}

    // Tells the panel's movie what to show; `input` has the site's name already.
    virtual void describe(Ork1Object& input) = 0;
    // Undefined: the panel cannot be shown. False: it stays open.
    virtual bool answer(Ork1Atom value) = 0;
    // Whether the user does not want to be asked that again: told before `answer`, by which scripts hear of
    // it.
    virtual bool isRefusal(Ork1Atom value) = 0;
    // Asked just before it is shown: the question has answered itself meanwhile.
    virtual bool isSettled() { return false; }

    Player& player;
    const Member<SecurityContext> context;  // of the movie that it is about
    const Topic topic;
    bool isExpected = false;  // the user has opened the panel himself: his keys are meant for it
};
