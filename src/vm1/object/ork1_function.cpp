#include "vm1/object/ork1_function.h"

#include <cstring>

#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/builtins/library.h"
#include "vm1/interp/action_codes.h"
#include "vm1/ork1_machine.h"

Ork1Function::Ork1Function(Player& player) : Ork1Object(player) {}

Ork1Function::~Ork1Function() {
    GC::free(parameters);
}

namespace {

// Does the body make variables of its own, or look for names that only an activation answers? Bodies of inner
// functions have their own.
bool makesLocals(const uint8_t* at, const uint8_t* end) {
    while (at < end && *at) {
        const uint8_t code = *at;
        uint32_t length = 0;
        if (code >= 0x80) {
            if (end - at < 3) return true;
            length = at[1] | at[2] << 8;
        }
        const uint8_t* operands = at + (code < 0x80 ? 1 : 3);
        if (length > uint32_t(end - operands)) return true;
        at = operands + length;
        switch (code) {
            case action_code::DefineLocal:
            case action_code::DefineLocal2:
            case action_code::SetTarget:
            case action_code::SetTarget2:
                return true;
            case action_code::DefineFunction:
            case action_code::DefineFunction2: {
                if (length < 2 || *operands) return true;
                const uint32_t body = at[-2] | at[-1] << 8;
                if (body > uint32_t(end - at)) return true;
                at += body;
                break;
            }
            default:
                break;
        }
    }
    return false;
}

}  // namespace

bool Ork1Function::define(const Definition& from) {
    Ork1Machine& machine = *player().ork1;
    const uint8_t* at = from.header;
    auto readU16 = [&at] {
        at += 2;
        return uint32_t(at[-2] | at[-1] << 8);
    };

    hasRegisters = from.hasRegisters;
    parameterCount = readU16();
    if (hasRegisters) {
        registerCount = *at++;
        preloadFlags = uint16_t(readU16());
    }
    if (parameterCount) {
        auto* made =
            static_cast<Parameter*>(player().gc->calloc(parameterCount, sizeof(Parameter), GC::kRecord));
        if (!made) return false;
        GC::writeBarrier(player().gc, this, &parameters, made);
    }
    bool named = false;
    for (uint32_t i = 0; i < parameterCount; ++i) {
        const uint8_t registerNumber = hasRegisters ? *at++ : 0;
        const char* text = reinterpret_cast<const char*>(at);
        if (i) parameterText.append(", ");
        parameterText.append(text);
        const Ork1Atom name = machine.makeName(text);
        parameters[i].registerNumber = registerNumber;
        parameters[i].name = name;
        if (GC::marking()) GC::markStoredInto(&parameters[i].name, name.text());
        name.text()->nameInfo(player());
        named |= !registerNumber;
        at += std::strlen(text) + 1;
    }

    code = from.header;
    headerSize = from.headerSize;
    bodySize = from.bodySize;
    if (from.movie && from.movie->containsAddress(from.header)) {
        movieCode = from.movie->bytes->holdCode();
    } else if (!isLibraryCode(from.header)) {
        ownCode.reset(new (std::nothrow) uint8_t[headerSize + bodySize]);
        if (!ownCode) return false;
        std::memcpy(ownCode.get(), code, headerSize + bodySize);
        code = ownCode.get();
    }
    decoded = ownCode ? gcNew<Ork1CodeCache>(player().gc, 0) : from.decoded;
    bodyPosition = from.position + headerSize;
    constantPool = from.constantPool;
    scopeChain = from.scopeChain;

    const auto inRegisterOrAbsent = [this](int preload, int suppress) {
        return hasRegisters && (preloadFlags & (preload | suppress));
    };
    needsActivation = named || !inRegisterOrAbsent(kPreloadThis, kSuppressThis) ||
                      !inRegisterOrAbsent(kPreloadArguments, kSuppressArguments) ||
                      !inRegisterOrAbsent(kPreloadSuper, kSuppressSuper) ||
                      makesLocals(body(), body() + bodySize);
    return true;
}
