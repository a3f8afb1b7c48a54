// The second script machine of one player.
//
// It is made when a movie first needs it and stays until the player goes; a reset only empties it. Whatever a
// group of classes keeps for the whole player is an ApiService of its own, so nothing here has to know them.
//
// Finalizers may run after the core has gone: they ask `PlayerVmCore::ifAlive`.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "api/integration/watchdog.h"
#include "vm2/core/core.h"
#include "vm2/kob/native_library.h"

class Movie;
class Player;

namespace ork2 {

class PlayerVmCore;

extern const NativeLibrary kPlayerLibrary;  // the .od3 files below api/

// State that some classes share. It is made on first use, with the core as its argument, and goes when the
// player is reset. What its fields name stays alive.
class ApiService : public GCRootRegion {
  public:
    explicit ApiService(PlayerVmCore& core);

    virtual void movieStopped(Movie&) {}  // it is unloaded for good: its timers and listeners end
    virtual void presweep() {}            // may drop what GC::isMarked denies

  protected:
    PlayerVmCore& core_;
};

namespace api_detail {

template <size_t size>
struct Literal {
    constexpr Literal(const char (&text)[size]) { std::copy_n(text, size, chars); }
    char chars[size];
};

// Numbers the types that are used with one Family, as the program starts.
template <class Family>
inline uint32_t indexCount = 0;
template <class Family, class Member>
inline const uint32_t indexOf = indexCount<Family> ++;

template <Literal>
struct NameTag;

}  // namespace api_detail

class PlayerVmCore final : public OrkCore, private OutputStream {
  public:
    static PlayerVmCore& of(Player& player);  // makes it when there is none
    static PlayerVmCore& of(OrkCore& core) { return static_cast<PlayerVmCore&>(core); }
    static PlayerVmCore* ifAlive(const void* collected) {
        return static_cast<PlayerVmCore*>(GC::of(collected)->core);
    }
    ~PlayerVmCore() override;

    // The interned string, for comparing by address: `type == core.name<"enterFrame">()`.
    template <api_detail::Literal text>
    String* name() {
        String*& known = names_[api_detail::indexOf<String, api_detail::NameTag<text>>];
        return known ? known : known = internStringUTF8(text.chars);
    }

    template <class Service>
    Service& service() {
        std::unique_ptr<ApiService>& slot = services_[api_detail::indexOf<ApiService, Service>];
        if (!slot) slot = std::make_unique<Service>(*this);
        return static_cast<Service&>(*slot);
    }

    // --- The player's library

    // Parsed on first use.
    ConstantPool& playerPool(const Movie& firstMovie);
    Traits* classTraits(ApiClass id);
    bool isA(Atom value, ApiClass id) { return value.isObject() && istype(value, classTraits(id)); }

    // --- Scripts at work; see enter.h

    bool canRunScripts() const;  // not while the movie or the player ends, nor from a finalizer
    bool isRunning() const { return exceptionFrame; }
    void reportUncaughtError(Exception* error);
    void consoleWriteLine(String* text);  // to the trace output, and shown to the user
    void abortScripts();                  // what runs ends at its next check, and nothing catches that
    void checkPatience();  // behind work of the engines: where that was cut short, the script ends with it

    // --- From the player

    void reset();
    void movieStopped(Movie& movie);

    uint32_t toplevelSize() const override;
    Toplevel* createToplevel(VTable* vtable) override;
    void interrupt(MethodEnv* env) override;
    void presweep() override;

    Player& player;
    Watchdog watchdog;
    ScriptObject* stage = nullptr;  // null until the first toplevel has made it
    bool stopScripts = false;       // after a VerifyError no constructor or frame script runs any more
    // For the next constructor of a class that only the player may construct; see
    // PlayerToplevel::constructInternal.
    bool allowInternalConstruction = false;

  private:
    static constexpr uint32_t kMaxNames = 640;

    explicit PlayerVmCore(Player& player);
    void write(std::string_view bytes) override;
    ClassClosure* stackOverflowClass(Toplevel& toplevel) override;
    [[noreturn]] void throwUncatchable(Toplevel& toplevel, ErrorId id);

    ConstantPool* playerPool_ = nullptr;
    std::vector<std::unique_ptr<ApiService>> services_;
    std::string consoleLine_;
    String* names_[kMaxNames] = {};
};

}  // namespace ork2
