#pragma once

#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "vm1/builtins/bitmap/bitmap_data.h"
#include "vm1/ork1_machine.h"

// What the methods of BitmapData share. They tell of failures by a number, and raise nothing.
//
// Converting an argument may run scripts, and these may dispose of any bitmap. So a method converts all its
// arguments first, and then asks for self().
class BitmapCall {
  public:
    enum Result {
        kDone = 0,
        kNothing = -1,  // also the answer of several methods that have done their work
        kBadSource = -2,
        kInvalidSource = -3,
        kBadRectangle = -4,
    };

    // A native of a method that needs so many arguments, and a bitmap with pixels as `this`.
    template <void (*method)(BitmapCall&), uint32_t leastArguments = 0>
    static void native(Ork1NativeCall& call) {
        if (!call.thisValue.isObject() && !call.thisValue.isClip()) return;
        BitmapCall own(call);
        own.answer(kNothing);
        if (own.self() && call.argumentCount >= leastArguments) method(own);
        if (patience::lost) own.machine.isOutOfTime(UINT16_MAX);  // the script ends, too
    }

    static const std::shared_ptr<BitmapData>* bitmapIn(Ork1Atom value) {
        Ork1Object* const object = value.isObject() ? value.plain().object() : nullptr;
        const bool isOne = object && object->kind == kBitmapDataObject;
        return isOne ? static_cast<std::shared_ptr<BitmapData>*>(object->behind().nativeData) : nullptr;
    }

    explicit BitmapCall(Ork1NativeCall& call) : call(call), machine(call.machine()) {}

    BitmapData* self() const {  // null: it has no pixels
        const auto* bitmap = bitmapIn(call.thisValue);
        return bitmap && (*bitmap)->isValid() ? bitmap->get() : nullptr;
    }
    bool has(uint32_t argument) const { return argument < call.argumentCount; }
    Ork1Atom operator[](uint32_t argument) const { return call.argument(argument); }
    int32_t integer(uint32_t argument, int32_t absent = 0) const {
        return has(argument) ? machine.toInt32(call.arguments[argument]) : absent;
    }
    bool boolean(uint32_t argument, bool absent = false) const {
        return has(argument) ? machine.toBoolean(call.arguments[argument]) : absent;
    }
    Ork1Object* object(uint32_t argument) const {  // null: it is none
        return call.argument(argument).isObject() ? call.arguments[argument].plain().object() : nullptr;
    }
    void answer(int32_t value) { call.result = Ork1Atom::makeInteger(call.player.gc, value); }
    void answer(const Rect& pixels);
    WorkerPool* workers() const { return &call.player.globals->workerPool(); }

    Ork1NativeCall& call;
    Ork1Machine& machine;
};
