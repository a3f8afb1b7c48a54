#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>

#include "foundation/strings/char_buffer.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "platform/host/http.h"
#include "player/core/load_target.h"
#include "player/core/user_action.h"
#include "player/movie/timeline.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

class SentBody : public host::HttpBody {
  public:
    virtual void onSent(int64_t /*count*/) {}  // so far; never inside a script
};

// Something a movie wants to have loaded, opened in a browser, or done: Player::submitRequest() takes it.
class UrlRequest : public GCRootRegion {
  public:
    UrlRequest(Player& player, SecurityContext* asker);  // null: the player itself, with all rights

    CharBuffer url;
    std::string file;       // its path, where the user has chosen it himself: he may read any
    CharBuffer target;      // a window's name, a target path, or the arguments of a command
    Member<Timeline> clip;  // that asks
    // Gets the reply. Null: a command, or a page for the browser. The player doesn't look into `target` for
    // it.
    std::unique_ptr<LoadTarget> loadTarget;
    const UserAction userAction;  // that it was made after
    bool hasPage = false;         // it may open one: see claimPage()
    std::unique_ptr<uint8_t[]> postData;
    uint32_t postLength = 0;
    bool sendsMessages = false;  // to a server's programs: their body has its own type, and may be empty
    void setPostData(const auto& bytes) {  // a string, a vector
        postLength = uint32_t(bytes.size());
        postData = std::make_unique<uint8_t[]>(postLength);
        std::ranges::copy(bytes, postData.get());
    }
    // Or a body that is read as it goes out. Such a request follows no redirect: what was sent would be lost
    // on the way.
    std::unique_ptr<SentBody> longBody;
    CharBuffer headers;             // a header text: see http_header_block.h
    Member<SecurityContext> asker;  // the rights of the code that asks
};

// Checks that the request may open its page, and takes the user's click or key for it. Whoever asks for a
// page does it at once: a server's answer may keep the page waiting.
bool claimPage(Player& player, UrlRequest& request);

// A URL that stands for a command to the player or to the page around it.
bool isCommandTarget(const char* url);
bool asksToPrint(const char* url);  // a clip, as the action print() does
