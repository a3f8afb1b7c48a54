/*
 * Finds the name under which the debugger shows an object's class. Objects of a special kind take
 * it from a fixed table, and functions share one name. For a plain object the constructor is
 * looked up along the prototype chain, and then the packages below its global object are searched
 * for a path that leads to it. Without a path the constructor's own function name serves, and
 * "Object" comes last.
 */
#include "debug/session/class_names.h"

#include <deque>
#include <iterator>
#include <set>

#include "player/core/player.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

namespace {

// The index is the object's kind, so the order must follow Ork1Kind; a new kind needs its entry at
// the same place.
constexpr const char* kNames[] = {
    // by Ork1Kind
    "Object",
    "XMLSocket",
    "TextField",
    "Button",
    "Number",
    "Boolean",
    "String",
    "Array",
    "Date",
    "Sound",
    "XML",
    "XMLNode",
    "Camera",
    "Microphone",
    "Communication",
    "Connection",
    "Stream",
    "Video",
    "TextFormat",
    "SharedObject",
    "SharedObjectData",
    "PrintJob",
    "MovieClipLoader",
    "StyleSheet",
    "ZdpPacket",
    "LoadVars",
    "TextSnapshot",
    "BitmapData",
    "DropShadowFilter",
    "BlurFilter",
    "GlowFilter",
    "BevelFilter",
    "GradientGlowFilter",
    "GradientBevelFilter",
    "ConvolutionFilter",
    "ColorMatrixFilter",
    "DisplacementMapFilter",
    "ColorTransform",
    "Transform",
    "Object",
    "XMLSocket",
};

// Instances have the hidden member themselves; clips and what `{}` makes only inherit the other.
Ork1Object* constructorOf(Ork1Object& object) {
    // The whole chain is searched for the hidden name before the ordinary one gets its turn.
    const auto& names = object.player().ork1->names;
    for (const Ork1Atom name : {names.hiddenConstructor.get(), names.constructor.get()}) {
        // The count ends the walk on a chain that loops, after at most kMaxChain - 1 objects.
        uint32_t steps = 0;
        for (Ork1Object* at = &object; at && ++steps < Ork1Object::kMaxChain; at = at->protoObject) {
            const Ork1Property* record = at->findRecordCaseSensitive(name);
            if (record && record->value.get().isObject()) return record->value.get().object();
        }
    }
    return nullptr;
}

// The names that lead to it from the global object, through packages only; empty when there are none.
std::string pathTo(const Ork1Object& wanted, const Ork1Object& global) {
    struct Package {
        const Ork1Object* object;
        std::string prefix;
    };
    // Packages can refer to each other or back to the global object; each is entered once, so the
    // search ends.
    std::set<const Ork1Object*> seen{&global};
    // Breadth first, so a path with fewer packages wins. The references into the front entry stay
    // valid while others are pushed, as a deque does not move its elements then.
    for (std::deque<Package> open{{&global, ""}}; !open.empty(); open.pop_front()) {
        const auto& [package, prefix] = open.front();
        for (const Ork1Property& record : std::span(package->records, package->count)) {
            if (record.isEmpty() || !record.value.get().isObject() || !record.nameAtom().isNonEmptyName())
                continue;
            const Ork1Object* member = record.value.get().object();
            const std::string path = prefix + record.nameAtom().text()->utf8();
            // Tested before the package check, because a constructor that is a function would not
            // pass that: prefix "geom." and member "Circle" give "geom.Circle".
            if (member == &wanted) return path;
            const bool isPackage = member->kind == kPlainObject && !member->isFunction();
            if (isPackage && seen.insert(member).second) open.push_back({member, path + "."});
        }
    }
    return {};
}

}  // namespace

std::string classNameOf(Ork1Object& object) {
    // A kind beyond the table gets entry 0, "Object".
    if (object.kind != kPlainObject) return kNames[object.kind < std::size(kNames) ? object.kind : 0];
    if (object.isFunction()) return "Function";
    const Ork1Object* constructor = constructorOf(object);
    if (!constructor) return kNames[kPlainObject];
    const SecurityContext* context = constructor->securityContext;
    const auto* global =
        context ? static_cast<const Ork1Object*>(context->domainRecord()->globalObject.get()) : nullptr;
    if (const std::string path = global ? pathTo(*constructor, *global) : ""; !path.empty()) return path;
    const Ork1Atom name = constructor->functionName.get();
    return name.isNonEmptyName() ? name.text()->utf8() : kNames[kPlainObject];
}
