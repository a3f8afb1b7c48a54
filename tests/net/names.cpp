#include "tests/net/names.h"

#include <dlfcn.h>
#include <netdb.h>

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <sstream>
#include <thread>

namespace {

struct Answer {
    std::string addresses;
    int milliseconds;
};

std::mutex lock;
std::map<std::string, Answer> known;

std::optional<Answer> answerFor(const std::string& name, const std::string& service) {
    std::lock_guard guard(lock);
    for (const std::string& key : {name + ':' + service, name}) {
        if (const auto found = known.find(key); found != known.end()) return found->second;
    }
    return std::nullopt;
}

}  // namespace

void leadName(const std::string& name, const std::string& addresses, int milliseconds) {
    std::lock_guard guard(lock);
    known[name] = {addresses, milliseconds};
}

// Stands before the system's function of this name.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result) {
    static const auto ask = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    const std::optional<Answer> answer = answerFor(name ? name : "", service ? service : "");
    if (!answer) return ask(name, service, hints, result);
    std::this_thread::sleep_for(std::chrono::milliseconds(answer->milliseconds));
    int error = EAI_NONAME;
    std::istringstream addresses(answer->addresses);
    for (std::string address; addresses >> address;) {
        error = ask(address.c_str(), service, hints, result);
        if (error) break;
        while (*result) result = &(*result)->ai_next;
    }
    return error;
}
