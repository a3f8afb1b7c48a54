#include "tests/net/names.h"

#include <dlfcn.h>
#include <netdb.h>

#include <map>
#include <mutex>
#include <sstream>

static std::mutex lock;
static std::map<std::string, std::string> known;

void leadName(const std::string& name, const std::string& addresses) {
    std::lock_guard guard(lock);
    known[name] = addresses;
}

// Stands before the system's function of this name.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result) {
    static const auto ask = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    std::lock_guard guard(lock);
    for (const std::string& key :
         {std::string(name ? name : "") + ':' + (service ? service : ""), std::string(name ? name : "")}) {
        const auto found = known.find(key);
        if (found == known.end()) continue;
        int error = EAI_NONAME;
        std::istringstream addresses(found->second);
        for (std::string address; addresses >> address;) {
            error = ask(address.c_str(), service, hints, result);
            if (error) break;
            while (*result) result = &(*result)->ai_next;
        }
        return error;
    }
    return ask(name, service, hints, result);
}
