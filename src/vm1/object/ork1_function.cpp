/*
 * Fills a function object from the bytes of its definition. define() reads the header in order,
 * settles which bytes the body lives in and who keeps them, and finally decides whether calls need
 * an activation. That last question may need a walk over the body's records, which also has to
 * make sure that no branch leads where the walk has not been.
 */
#include "vm1/object/ork1_function.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/builtins/library.h"
#include "vm1/interp/action_codes.h"
#include "vm1/interp/action_records.h"
#include "vm1/ork1_machine.h"

std::span<const uint8_t> reachOfCode(const Movie& movie) {
    return std::span(movie.bytes->data(), movie.bytes->size()).subspan(1);
}

Ork1Function::Ork1Function(Player& player) : Ork1Object(player) {}

Ork1Function::~Ork1Function() {
    GC::free(parameters);
}

namespace {

// The body's records in a row, but not those in the bodies of inner functions. Answers where that ends.
template <class Visit>
uint32_t forEachRecord(const uint8_t* body, uint32_t size, Visit visit) {
    ActionRecord record;
    uint32_t at = 0;
    // The visitor runs before an inner body is skipped, so it sees next as the position right
    // behind the record itself. Branch offsets count from there.
    for (; record.read(body, at, size) && visit(at, record); at = record.next) {
        const bool defines =
            record.code == action_code::DefineFunction || record.code == action_code::DefineFunction2;
        // A definition ends with the length of its inner body, low byte first. With next at 20 and
        // the last two bytes 44 and 1, the walk goes on at 20 + 300 = 320.
        if (defines && record.operandLength >= 2 && record.next <= size)
            record.next += body[record.next - 2] | body[record.next - 1] << 8;
    }
    return at;
}

// Do the branches lead to these records? Else they may lead to code that nobody has looked at.
bool staysInSight(const uint8_t* body, uint32_t size, std::vector<uint32_t>& destinations) {
    // In order, one walk is enough, since records come at rising positions too. A branch to before
    // the body wraps to a huge number, sorts last and matches no record.
    std::ranges::sort(destinations);
    auto next = destinations.begin();
    const uint32_t end = forEachRecord(body, size, [&](uint32_t at, const ActionRecord&) {
        while (next != destinations.end() && *next == at) ++next;
        // A destination that is now behind us was no start of a record. With records at 0, 5 and 9
        // and branches to 5 and 7, the walk stops at 9 because 7 was passed over, and the answer
        // is no.
        return next != destinations.end() && *next > at;
    });
    // Leaving the body at its end is fine as well. If all destinations were met, nothing is left
    // to test.
    return std::all_of(next, destinations.end(), [=](uint32_t at) { return at == end || at == size; });
}

// Does the body make variables of its own, or look for names that only an activation answers? Bodies of inner
// functions have their own.
bool makesLocals(const uint8_t* body, uint32_t size) {
    constexpr size_t kUsualBranches = 32;
    bool found = false;
    std::vector<uint32_t> destinations;
    forEachRecord(body, size, [&](uint32_t, const ActionRecord& record) {
        switch (record.code) {
            case action_code::DefineLocal:
            case action_code::DefineLocal2:
            case action_code::SetTarget:
            case action_code::SetTarget2:
                found = true;
                break;
            case action_code::DefineFunction:
            case action_code::DefineFunction2:
                // The operands begin with the function's name. An empty one is just the zero byte;
                // any other would be stored as a variable.
                found = record.operandLength < 2 || *record.operands;
                break;
            case action_code::Jump:
            case action_code::If:
                found = record.operandLength < 2;
                if (destinations.empty()) destinations.reserve(kUsualBranches);
                // The offset is signed: the bytes 0xFB 0xFF mean -5, so with next at 20 the branch
                // leads to 15.
                if (!found)
                    destinations.push_back(record.next +
                                           uint32_t(int16_t(record.operands[0] | record.operands[1] << 8)));
                break;
            default:
                break;
        }
        // A record that runs over the end cannot be judged, so it counts as a yes.
        found |= record.next > size;
        return !found;
    });
    return found || !staysInSight(body, size, destinations);
}

bool makesLocals(const Ork1Function::Definition& from) {
    using enum Ork1CodeCache::Body;
    // The entry belongs to this address and size. The first definition from a body pays for the
    // walk, later ones find the answer here.
    Ork1CodeCache::Body& body = from.decoded->bodyAt(from.body, uint16_t(from.bodySize));
    if (body == kUnseen) body = makesLocals(from.body, from.bodySize) ? kMakesLocals : kPlain;
    return body == kMakesLocals;
}

}  // namespace

// Meant for a fresh function: parameterText is appended to, not replaced. After false the function
// is only partly filled.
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
        // The name is a plain atom in a collected block, so storing it tells the collector
        // nothing; while marking runs, that has to be done by hand.
        if (GC::marking()) GC::markStoredInto(&parameters[i].name, name.text());
        name.text()->nameInfo(player());
        // A parameter without a register lives in the activation. In the first form of definition
        // that is each of them.
        named |= !registerNumber;
        at += std::strlen(text) + 1;
    }

    body = from.body;
    bodySize = from.bodySize;
    reach = {body, bodySize};
    if (from.movie && from.movie->containsAddress(from.header)) {
        movieCode = from.movie->bytes->holdCode();
        reach = reachOfCode(*from.movie);
    } else if (!isLibraryCode(from.header)) {
        // Bytes of neither a movie nor the library have no keeper here, so the function takes a
        // copy, and its code can reach no further than that copy.
        ownCode.reset(new (std::nothrow) uint8_t[bodySize]);
        if (!ownCode) return false;
        std::memcpy(ownCode.get(), body, bodySize);
        body = ownCode.get();
        reach = {body, bodySize};
    }
    // A cache goes by address, so a copied body cannot share the one of the code it came from.
    decoded = ownCode ? gcNew<Ork1CodeCache>(player().gc, 0) : from.decoded;
    bodyPosition = from.position;
    constantPool = from.constantPool;
    scopeChain = from.scopeChain;

    const auto inRegisterOrAbsent = [this](int preload, int suppress) {
        return hasRegisters && (preloadFlags & (preload | suppress));
    };
    // The walk comes last as the costly part, and uses the original body, which from.decoded
    // knows. Without registers the second test already says yes. With flags 0x2A (this, arguments
    // and super suppressed) and all parameters in registers, the body alone decides.
    needsActivation = named || !inRegisterOrAbsent(kPreloadThis, kSuppressThis) ||
                      !inRegisterOrAbsent(kPreloadArguments, kSuppressArguments) ||
                      !inRegisterOrAbsent(kPreloadSuper, kSuppressSuper) || makesLocals(from);
    return true;
}
