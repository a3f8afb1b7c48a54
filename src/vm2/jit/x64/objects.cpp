// The code that makes instances of classes, plain objects and functions.
#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/exec/call_recorder.h"
#include "vm2/exec/function_image.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

Operand Generator::lastOf(const MirInstruction& record) {
    return frame_.home(mir_.lastMadeBy(record)->variable);
}

void Generator::forgetLastMade() {
    for (const LastMade& last : mir_.lastMade) as_.storeImm(Width::k32, frame_.home(last.variable), 0);
}

// A sampler wants to hear of each new object.
void Generator::leaveIfWatched(Label other) {
    const CallObserver* const recorder = mir_.recorder;
    as_.aluImm(Alu::kCmp, Width::k64, inMemory(&core_.hooks), addressOf(recorder));
    as_.jump(Cond::kNotEqual, other);
}

// Does the code fill the slot before it reads it? What the slot still holds is released then.
bool Generator::isStoredFirst(const MirInstruction& record, int64_t offset, Rep rep) const {
    const auto& stored = mir_.lastMadeBy(record)->stored;
    const auto found = stored.find(offset);
    const bool isReleased = rep != Rep::kAtom && !isPointerRep(rep);
    return found != stored.end() && (isReleased || found->second != MirOp::kStore);
}

// As they are in a new object, but for those that the code fills first. What has something to release leads
// to `other`. Uses rcx.
void Generator::resetSlots(const MirInstruction& record, Reg object, const Traits& type, Label other) {
    for (const Traits::SlotInfo& slot : type.slots()) {
        const auto offset = static_cast<int32_t>(slot.offset);
        if (isStoredFirst(record, offset, slot.rep)) continue;
        const Operand place = at(object, offset);
        if (slot.rep == Rep::kAtom) {
            jumpUnlessPlain(place, kRcx, other);
        } else if (isPointerRep(slot.rep)) {
            as_.aluImm(Alu::kCmp, Width::k32, place, 0);
            as_.jump(Cond::kNotEqual, other);
        }
        as_.storeImm(slot.rep == Rep::kNumber ? Width::k64 : Width::k32, place, 0);
    }
}

// The object's prototype is in rax. It is the last one that the record has made, if that can serve again
// (mir/remaking.h), and else what `make` makes.
void Generator::makeAgain(const MirInstruction& record, Reg object, const std::function<void()>& make) {
    if (!mir_.lastMadeBy(record)) return make();
    const Label isFirst = as_.newLabel(), done = as_.newLabel();
    as_.mov(Width::k32, object, lastOf(record));
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, isFirst);
    as_.alu(Alu::kCmp, Width::k32, kRax, at(object, Layout::kObjectDelegate));
    as_.jump(Cond::kNotEqual, isFirst);
    if (record.op == MirOp::kNewObject) {
        resetSlots(record, object, *record.type(), isFirst);
    } else if (record.op == MirOp::kNewPlain && record.shape()->count) {
        jumpUnlessShaped(at(object), *record.shape(), isFirst);
    } else {
        as_.testImm(at(object, GCLayout::kCountWord), GCRefCounted::kHoldsNothing);
        as_.jump(Cond::kEqual, isFirst);
    }
    if (record.op == MirOp::kNewArray) {
        as_.aluImm(Alu::kCmp, Width::k32, at(object, Layout::kArrayElements + Layout::kElementsCount),
                   static_cast<int32_t>(record.count()));
        as_.jump(Cond::kNotEqual, isFirst);
    }
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(isFirst);
    make();
    as_.store(Width::k32, lastOf(record), object);
    as_.jump(done);
}

// The first free one of that size becomes a living counted object. Leaves nothing in rax, rcx and rdx.
void Generator::takeBlock(Reg block, uint32_t size, bool holdsNothing, Label other) {
    const GC& gc = *core_.gc;
    constexpr auto kOffsetInPage = static_cast<int32_t>(region::kPageSize - 1);
    const GCLayout places(gc, size);
    as_.movImm(kRdx, reinterpret_cast<uintptr_t>(&gc));
    as_.mov(Width::k32, kRax, at(kRdx, places.entryCount));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kRdx, places.openSize));
    as_.jump(Cond::kAboveEqual, other);
    as_.mov(Width::k32, block, at(kRdx, places.firstFree));
    as_.test(Width::k32, block, block);
    as_.jump(Cond::kEqual, other);

    as_.mov(Width::k64, kRcx, at(kRdx, places.entries));
    as_.store(Width::k32, at(kRcx, kRax, 2), block);
    as_.lea(Width::k32, kRcx, at(kRax, 1));
    as_.store(Width::k32, at(kRdx, places.entryCount), kRcx);
    as_.mov(Width::k32, kRcx, at(block));
    as_.store(Width::k32, at(kRdx, places.firstFree), kRcx);
    as_.shift(Shift::kLeft, Width::k32, kRax, GCLayout::kIndexShift);
    const uint32_t word = GCRefCounted::kInTable | (holdsNothing ? GCRefCounted::kHoldsNothing : 0) | 1;
    as_.aluImm(Alu::kOr, Width::k32, kRax, static_cast<int32_t>(word));
    as_.store(Width::k64, at(block, GCLayout::kCountWord), kRax);

    const uint32_t count = size_classes::blocksPerPage(size);
    as_.mov(Width::k32, kRax, block);
    as_.aluImm(Alu::kAnd, Width::k32, kRax, kOffsetInPage);
    as_.aluImm(Alu::kSub, Width::k32, kRax, static_cast<int32_t>(size_classes::firstBlock(count)));
    as_.imulImm(Width::k64, kRax, kRax, static_cast<int32_t>((uint64_t{1} << 32) / size + 1));
    as_.shift(Shift::kRight, Width::k64, kRax, 32);
    as_.mov(Width::k32, kRcx, block);
    as_.aluImm(Alu::kAnd, Width::k32, kRcx, ~kOffsetInPage);
    as_.movImm(kRdx, GCPage::kLive);
    as_.store8(at(kRcx, kRax, 0, size_classes::kHeader), kRdx);
}

// As C++ does.
void Generator::beginPlain(Reg object) {
    as_.movImm(kRax, startOfPlain_);
    as_.store(Width::k64, at(object), kRax);
}

// With room for its properties, which come next.
void Generator::newPlain(const MirInstruction& record) {
    if (!startOfPlain_) return call(record);
    const Shape& shape = *record.shape();
    const uint32_t size = shape.type->totalSize + shape.extraBytes;
    const Reg toplevel = general(record.in[0]), function = record.in[1] ? general(record.in[1]) : kNoReg,
              object = generalResult();
    const SlowPath slow = slowPath(record);
    const auto loadPrototype = [&] {
        if (function == kNoReg) as_.mov(Width::k32, kRax, at(toplevel, Layout::kToplevelObjectClass));
        as_.mov(Width::k32, kRax, at(function == kNoReg ? kRax : function, Layout::kClassPrototype));
    };
    leaveIfWatched(slow.start);
    loadPrototype();
    makeAgain(record, object, [&] {
        if (function != kNoReg) {  // it may have none yet
            as_.test(Width::k32, kRax, kRax);
            as_.jump(Cond::kEqual, slow.start);
        }
        as_.testImm(at(kRax, GCLayout::kCountWord), GCRefCounted::kPermanent);
        as_.jump(Cond::kEqual, slow.start);
        takeBlock(object, size, true, slow.start);
        loadPrototype();
        as_.store(Width::k64, at(object, Layout::kObjectDelegate), kRax);
        beginPlain(object);
        as_.mov(Width::k32, kRax, at(toplevel, Layout::kToplevelObjectTable));
        as_.store(Width::k64, at(object, Layout::kObjectVTable), kRax);
        if (shape.count) startShape(object, shape, !mir_.lastMadeBy(record));
    });
    if (!shape.count) startShape(object, shape, false);
    as_.bind(slow.done);
}

// `isFilled`: the code goes on with a store into each place of the Shape, whatever was there.
void Generator::startShape(Reg object, const Shape& shape, bool isFilled) {
    const uint32_t filled = isFilled ? shape.count : 0;
    as_.storeImm(Width::k32, at(object, Layout::kObjectShape), addressOf(&shape));
    clear(object, sizeof(ScriptObject), shape.firstPlace);
    clear(object, shape.firstPlace + filled * sizeof(ValueField), shape.type->totalSize + shape.extraBytes);
}

void Generator::clear(Reg object, uint32_t start, uint32_t end) {
    for (uint32_t place = start; place < end; place += sizeof(uint64_t))
        as_.storeImm(Width::k64, at(object, static_cast<int32_t>(place)), 0);
}

void Generator::startPlace(const MirInstruction& record) {
    const auto offset = record.displacement();
    if (!record.replacesLast()) return startField(record, offset, [](Reg) {});
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    const Label counted = as_.newLabel(), store = as_.newLabel();
    if (!isNumber(record.in[1])) jumpIfCounted(value, counted);
    jumpIfCounted(at(object, offset), counted);
    as_.bind(store);
    as_.store(Width::k64, at(object, offset), value);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(counted);
    as_.mov(Width::k64, kRcx, at(object, offset));
    as_.alu(Alu::kCmp, Width::k64, kRcx, value);
    as_.jump(Cond::kEqual, slow.done);
    recountValue(object, value, false, slow.start);
    as_.jump(store);
}

// In line, unless there is more to it than slots: one that is a plain object to C++. Code runs neither
// between marking and sweeping nor between two steps of its own, so a new object is not marked yet, and what
// is put into it needs no barrier.
void Generator::newObject(const MirInstruction& record) {
    const auto& type = *record.type();
    const uint32_t size = (type.totalSize + 7) & ~7u;
    const bool isPlain = type.isLinked() && !type.isDynamic() &&
                         type.sizeofInstance == sizeof(ScriptObject) && size <= GCLayout::kLargestBlock;
    if (!isPlain || !startOfPlain_) return call(record);

    const Reg classObject = general(record.in[0]), object = generalResult();
    const SlowPath slow = slowPath(record);
    leaveIfWatched(slow.start);
    as_.mov(Width::k32, kRax, at(classObject, Layout::kClassPrototype));
    makeAgain(record, object, [&] {
        const auto loadTable = [&] {
            as_.mov(Width::k32, kRax, at(classObject, Layout::kObjectVTable));
            as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableInstances));
        };
        as_.testImm(at(kRax, GCLayout::kCountWord), GCRefCounted::kPermanent);
        as_.jump(Cond::kEqual, slow.start);
        loadTable();
        as_.mov(Width::k32, kRcx, at(kRax, Layout::kVTableToplevel));
        as_.mov(Width::k32, kRcx, at(kRcx, Layout::kToplevelObjectClass));
        as_.alu(Alu::kCmp, Width::k32, kRcx, at(kRax, Layout::kVTableFactory));
        as_.jump(Cond::kNotEqual, slow.start);
        takeBlock(object, size, !Layout::hasCountedSlots(type), slow.start);
        loadTable();
        as_.store(Width::k64, at(object, Layout::kObjectVTable), kRax);
        as_.mov(Width::k32, kRax, at(classObject, Layout::kClassPrototype));
        as_.store(Width::k64, at(object, Layout::kObjectDelegate), kRax);
        beginPlain(object);
        clear(object, sizeof(ScriptObject), size);
    });
    as_.bind(slow.done);
}

// --- Functions, and the variables that they use

// Behind the slow path, which has made a new one.
void Generator::keepLast(const MirInstruction& record, Reg object, const SlowPath& slow) {
    const Label done = as_.newLabel();
    as_.bind(done);
    const ColdSection cold(as_);
    as_.bind(slow.done);
    as_.store(Width::k32, lastOf(record), object);
    as_.jump(done);
}

void Generator::newActivation(const MirInstruction& record) {
    const auto& type = *fromWord<Traits>(mir_[record.in[0]].word());
    const auto isPointer = [](const auto& slot) {
        return slot.value.get().isPointer() && slot.rep != Rep::kNumber;
    };
    const bool isPlain =
        startOfPlain_ && type.isLinked() && !type.isDynamic() && type.totalSize <= GCLayout::kLargestBlock;
    const LastMade* const last = mir_.lastMadeBy(record);
    if (!(last || isPlain) || std::ranges::any_of(Layout::slotDefaults(type), isPointer)) return call(record);
    const Reg env = general(record.in[1]), object = generalResult();
    const SlowPath slow = slowPath(record);
    leaveIfWatched(slow.start);
    if (last) {
        as_.mov(Width::k32, object, lastOf(record));
        as_.test(Width::k32, object, object);
        as_.jump(Cond::kEqual, slow.start);
        resetSlots(record, object, type, slow.start);
    } else {
        startActivation(env, object, type, slow.start);
    }
    for (const auto& slot : Layout::slotDefaults(type)) {
        if (last && isStoredFirst(record, slot.offset, slot.rep)) continue;
        uint64_t bits = 0;
        storeInSlot(slot.rep, slot.value, &bits);
        as_.movImm(kRcx, bits);
        as_.store(slot.rep == Rep::kNumber ? Width::k64 : Width::k32,
                  at(object, static_cast<int32_t>(slot.offset)), kRcx);
    }
    last ? keepLast(record, object, slow) : as_.bind(slow.done);
}

// All slots are zero.
void Generator::startActivation(Reg env, Reg object, const Traits& type, Label other) {
    const uint32_t size = (type.totalSize + 7) & ~7u;
    as_.aluImm(Alu::kCmp, Width::k32, at(env, Layout::kEnvActivation), 0);
    as_.jump(Cond::kEqual, other);
    takeBlock(object, size, !Layout::hasCountedSlots(type), other);
    as_.mov(Width::k32, kRax, at(env, Layout::kEnvActivation));
    as_.store(Width::k64, at(object, Layout::kObjectVTable), kRax);
    beginPlain(object);
    as_.storeImm(Width::k64, at(object, Layout::kObjectDelegate), 0);
    clear(object, sizeof(ScriptObject), size);
}

// In the same scopes it is the same as the last one.
void Generator::newFunction(const MirInstruction& record) {
    const auto& method = *fromWord<MethodInfo>(mir_[record.in[0]].word());
    const Traits& type = *method.declaringTraits;
    const auto count = record.count();
    if (ScopeChain::ownSize(*type.scope) != count) return call(record);
    if (!mir_.lastMadeBy(record)) return copyFunction(record, method);
    const Reg env = general(record.in[1]), function = generalResult();
    const SlowPath slow = slowPath(record);
    leaveIfWatched(slow.start);
    as_.mov(Width::k32, function, lastOf(record));
    as_.test(Width::k32, function, function);
    as_.jump(Cond::kEqual, slow.start);
    const auto scopes = static_cast<int32_t>(type.totalSize);
    as_.mov(Width::k32, kRax, at(env, Layout::kEnvScope));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(function, scopes + Layout::kScopeOuter));
    as_.jump(Cond::kNotEqual, slow.start);
    for (uint32_t i = 0; i < count; ++i) {
        const auto index = static_cast<int32_t>(i);
        as_.mov(Width::k32, kRax,
                at(kRbp, frame_.offsetOf(FrameArea::kScopes) + index * int32_t{sizeof(Value)}));
        as_.alu(Alu::kCmp, Width::k32, kRax,
                at(function, scopes + Layout::kScopeValues + index * int32_t{sizeof(Atom)}));
        as_.jump(Cond::kNotEqual, slow.start);
    }
    keepLast(record, function, slow);
}

// As FunctionObject::make does. Whatever may want another way comes first.
void Generator::copyFunction(const MirInstruction& record, const MethodInfo& method) {
    const Traits& type = *method.declaringTraits;
    const ScopeTypeChain &types = *type.scope, *const outer = types.outer;
    const auto isObject = [&](uint32_t index) {
        return types[index].type && types[index].type->rep == Rep::kObject;
    };
    const uint32_t size = FunctionImage::sizeFor(type);
    bool isPlain = outer && size <= size_classes::kLargest;
    for (uint32_t i = outer ? outer->size : 0; i < types.size; ++i) isPlain &= isObject(i);
    if (!isPlain) return call(record);

    const Reg env = general(record.in[1]), function = generalResult();
    const SlowPath slow = slowPath(record);
    const auto loadModel = [&] {
        as_.mov(Width::k32, kRax, at(env, Layout::kEnvVTable));
        as_.mov(Width::k32, kRax, at(kRax, Layout::kVTablePoolEnv));
        as_.mov(Width::k32, kRax,
                at(kRax, Layout::kPoolEnvMethods + method.id * int32_t{sizeof(Member<MethodEnv>)}));
    };
    leaveIfWatched(slow.start);
    loadModel();
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, slow.start);
    as_.mov(Width::k32, kRcx, at(kRax, Layout::kEnvVTable));
    as_.testImm(at(kRcx, Layout::kVTableIsOfFunction), UINT8_MAX);
    as_.jump(Cond::kEqual, slow.start);
    as_.aluImm(Alu::kCmp, Width::k64, at(kRax, FunctionImage::kInModel), 0);
    as_.jump(Cond::kEqual, slow.start);
    as_.mov(Width::k32, kRax, at(env, Layout::kEnvScope));
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kScopeTypes), addressOf(outer));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kScopeXmlNamespace), 0);
    as_.jump(Cond::kEqual, slow.start);
    const uint32_t blockSize = size_classes::kSizes[size_classes::classOf(size)];
    takeBlock(function, blockSize, false, slow.start);
    loadModel();
    copyImage(function, static_cast<int32_t>(size), static_cast<int32_t>(blockSize));
    as_.movImm(kRax, toWord(&method));
    as_.mov(Width::k64, kRax, at(kRax, Layout::kMethodEntry));
    as_.store(Width::k64, at(function, Layout::kFunctionEnv + Layout::kEnvEntry), kRax);
    fillScopes(env, function, static_cast<int32_t>(type.totalSize), types.size - outer->size);
    as_.bind(slow.done);
}

// Of the model in rax, except for the count word.
void Generator::copyImage(Reg function, int32_t size, int32_t blockSize) {
    constexpr x64::Opcode kMovups = 0x0F10, kMovupsStore = 0x0F11;
    constexpr int32_t kPair = 16;
    const auto copyWord = [&](int32_t offset) {
        as_.mov(Width::k64, kRcx, at(kRax, FunctionImage::kInModel + offset));
        as_.store(Width::k64, at(function, offset), kRcx);
    };
    copyWord(0);
    int32_t offset = Layout::kObjectVTable;
    for (; offset + kPair <= size; offset += kPair) {
        as_.sse(kMovups, kXmm15, at(kRax, FunctionImage::kInModel + offset));
        as_.sse(kMovupsStore, kXmm15, at(function, offset));
    }
    for (; offset < size; offset += int32_t{sizeof(uint64_t)}) copyWord(offset);
    for (; offset < blockSize; offset += int32_t{sizeof(uint64_t)})
        as_.storeImm(Width::k64, at(function, offset), 0);
}

// Its own ones lie at `chain`.
void Generator::fillScopes(Reg env, Reg function, int32_t chain, uint32_t count) {
    as_.lea(Width::k32, kRax, at(function, chain));
    as_.store(Width::k64, at(function, Layout::kFunctionEnv + Layout::kEnvScope), kRax);
    as_.mov(Width::k32, kRdx, at(env, Layout::kEnvScope));
    as_.store(Width::k64, at(function, chain + Layout::kScopeOuter), kRdx);
    as_.mov(Width::k32, kRax, at(kRdx, Layout::kScopeXmlNamespace));
    as_.store(Width::k64, at(function, chain + Layout::kScopeXmlNamespace), kRax);
    countUp(kRax);
    for (uint32_t i = 0; i < count; ++i) {
        const auto index = static_cast<int32_t>(i);
        as_.mov(Width::k32, kRax,
                at(kRbp, frame_.offsetOf(FrameArea::kScopes) + index * int32_t{sizeof(Value)}));
        as_.store(Width::k32, at(function, chain + Layout::kScopeValues + index * int32_t{sizeof(Atom)}),
                  kRax);
        countUp(kRax, Atom::kObject);
    }
    const Label isOfMethod = as_.newLabel();
    as_.mov(Width::k32, kRax, at(env, Layout::kEnvVTable));
    as_.testImm(at(kRax, Layout::kVTableIsOfFunction), UINT8_MAX);
    as_.jump(Cond::kEqual, isOfMethod);
    as_.lea(Width::k32, kRax, at(env, -Layout::kFunctionEnv));
    as_.store(Width::k64, at(function, FunctionImage::kMaker), kRax);
    countUp(kRax);
    as_.bind(isOfMethod);
}

}  // namespace ork2::jit
