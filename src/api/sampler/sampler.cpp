// What scripts see of the sampling profiler, and of the memory and the calls of other objects.
#include "api/sampler/sampler.h"

#include "api/integration/toplevel.h"
#include "api/sampler/sampler.natives.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/xml/qname.h"
#include "vm2/core/domain.h"
#include "vm2/exec/sampler.h"

namespace ork2 {
namespace {

using Kind = SampleRecord::Kind;

// Samples and members tell of all the player's movies, so they are for movies that the user trusts.
bool maySample(const NativeCall& call) {
    const SecurityContext& caller = PlayerToplevel::of(call).currentSecurityContext();
    return caller.sandboxType() == DomainRecord::kLocalTrusted;
}

// The slots are constants, so a script cannot fill them.
template <class T>
void fill(ScriptObject* sample, std::string_view name, const T& value) {
    OrkCore& core = sample->core();
    // The name must be a slot that the class declares in the public namespace, for the binding is
    // used without a test. Writing by slot index goes past the rule that keeps scripts from
    // assigning constants.
    const Binding slot = sample->traits()->findBinding({core.publicNamespace, core.internStringUTF8(name)});
    sample->setSlotAtom(slot.index(), PlayerToplevel::of(sample).toAtom(value));
}

ScriptObject* makeFrame(PlayerToplevel& top, const SampleFrame& frame) {
    ScriptObject* made = top.make(StackFrameNatives::kClass);
    // A frame without a method is named by its label. The file and the line belong together, so
    // without a file neither is filled in.
    fill(made, "name", frame.method ? top.toAtom(frame.method->name()) : top.toAtom(frame.label));
    if (frame.file) {
        fill(made, "file", frame.file);
        fill(made, "line", uint32_t(frame.line));
    }
    return made;
}

// The class of what has been made. The object may be gone, but its type tells where it was defined.
ClassClosure* typeOf(const PlayerToplevel& running, const SampleRecord& record, const ScriptObject* living) {
    // The type's own toplevel comes first, then the one in the record, and the running one only if
    // both are missing: builtin classes are taken from the toplevel found here.
    const Toplevel* definer = record.vtable ? record.vtable->toplevel.get() : record.toplevel;
    const Toplevel& top = definer ? *definer : running;
    // The tag alone settles strings and namespaces, before anything is asked of an object.
    if (record.tag == Atom::kString) return top.builtinClass(CoreClass::kString);
    if (record.tag == Atom::kNamespace) return top.builtinClass(CoreClass::kNamespace);
    const OrkCore& core = running.core();
    // Only a living object can be asked whether it is a class, a function or an activation; for
    // one that is gone, the vtable has to do.
    if (living) {
        if (core.istype(living->atom(), core.traits.classType)) return top.builtinClass(CoreClass::kClass);
        if (core.istype(living->atom(), core.traits.function)) return top.builtinClass(CoreClass::kFunction);
        if (living->traits()->is(Traits::kActivation)) return top.builtinClass(CoreClass::kObject);
    }
    if (record.vtable && record.vtable->isOfFunction) return top.builtinClass(CoreClass::kFunction);
    // The scope chain of the type leads to the class. With no scope the answer is Object, with one
    // entry Class. With three, the entry at index 2 decides: a class there is the answer, another
    // object means Class, and a value that is no object means Object.
    const ScopeChain* scope = record.vtable ? record.vtable->scope.get() : nullptr;
    const uint32_t depth = scope ? scope->size() : 0;
    if (!depth) return top.builtinClass(CoreClass::kObject);
    if (depth == 1) return top.builtinClass(CoreClass::kClass);
    const Atom innermost = scope->at(depth - 1);
    if (!innermost.isObject()) return top.builtinClass(CoreClass::kObject);
    return core.istype(innermost, core.traits.classType) ? static_cast<ClassClosure*>(innermost.object())
                                                         : top.builtinClass(CoreClass::kClass);
}

// Null when making it has used up the sampler's room, which drops all samples.
ScriptObject* makeSample(PlayerToplevel& top, const SampleRecord record) {
    // The record comes by value on purpose: making script objects here can itself add samples or
    // drop them all, and a reference into the list would not survive that.
    const Sampler& sampler = *top.core().sampler;
    // Indexed by the record's kind, so the order must follow that of SampleRecord::Kind.
    const ApiClass kClasses[] = {SampleNatives::kClass, NewObjectSampleNatives::kClass,
                                 DeleteObjectSampleNatives::kClass};
    ScriptObject* sample = top.make(kClasses[size_t(record.kind)]);
    fill(sample, "time", double(record.time));
    if (record.kind != Kind::kStack) fill(sample, "id", double(record.id));
    // A deletion has a time, an id and a size, but neither a stack nor a type.
    if (record.kind == Kind::kDeallocation) {
        fill(sample, "size", double(record.size));
        return sample;
    }
    if (record.depth) {
        ArrayObject* stack = ArrayObject::make(top);
        for (uint32_t i = 0; i < record.depth; ++i) {
            // Tested before every frame, because the frame made in the round before may have used
            // up the room. The record's frames are then gone with the samples, and frameOf() must
            // not be asked for them.
            if (sampler.getSamples().empty()) return nullptr;
            stack->push(makeFrame(top, sampler.frameOf(record, i))->atom());
        }
        fill(sample, "stack", stack);
    }
    if (record.kind == Kind::kStack) return sample;

    // Null when the record has no reference to an object, or when the object is gone.
    auto* living = record.object ? static_cast<ScriptableObject*>(record.object->get()) : nullptr;
    // The cast holds because the other two kinds have returned above. The sample takes over the
    // reference from the record, and get_object() asks it anew at each call.
    if (living) static_cast<NewObjectSampleObject*>(sample)->allocated = record.object;
    // Strings and namespaces are no ScriptObject, so only the object tag permits the cast below.
    const bool isObject = living && record.tag == Atom::kObject;
    fill(sample, "type", typeOf(top, record, isObject ? static_cast<ScriptObject*>(living) : nullptr));
    return sample;
}

// A QName may have been made from any text; members have interned names.
Multiname memberName(OrkCore& core, const QNameObject& name) {
    const Multiname made = name.name();
    // A name without a single namespace, or without a text, keeps null in that place.
    Namespace* ns = made.getNamespace();
    return {ns ? core.internNamespace(ns) : nullptr, made.name ? core.internString(made.name) : nullptr,
            true};
}

double countOf(const MethodEnv* method) {
    // -1 says that there is nothing to count, as against 0 for a method that has not been called.
    return method ? double(method->invocationCount) : -1;
}

double countOfFunction(const PlayerToplevel& top, Atom value) {
    // value.object() may be used only after this test, which also sorts out values that are not
    // objects.
    const bool isFunction = top.core().istype(value, top.core().traits.function);
    return isFunction ? countOf(value.object()->getMethodEnv()) : -1;
}

// What a definition is looked up in: the global object of its script, which runs if it has not yet.
ScriptObject* globalOf(const PlayerToplevel& top, const Multiname& name) {
    const Found<ScriptEnv> script = top.currentDomainEnv().getNamedScriptEnv(name);
    // A name that is not found gives null and leaves the answer to the caller; only an ambiguous
    // one throws.
    if (script.ambiguous) top.throwReferenceError(ErrorId::kAmbiguousName, name);
    return script.value ? script.value->global() : nullptr;
}

}  // namespace

// --- Samples

void SamplerNatives::startSampling(NativeCall& call, ScriptObject*) {
    // Without the right the call does nothing and raises no error; the other controls below act
    // alike.
    if (maySample(call)) call.core.sampler->startSampling();
}

void SamplerNatives::stopSampling(NativeCall& call, ScriptObject*) {
    if (maySample(call)) call.core.sampler->stopSampling();
}

void SamplerNatives::pauseSampling(NativeCall& call, ScriptObject*) {
    if (maySample(call)) call.core.sampler->pauseSampling();
}

void SamplerNatives::clearSamples(NativeCall& call, ScriptObject*) {
    if (maySample(call)) call.core.sampler->clearSamples();
}

double SamplerNatives::getSampleCount(NativeCall& call, ScriptObject*) {
    return double(call.core.sampler->getSamples().size());
}

void SampleListNatives::constructor(NativeCall& call, SampleListObject* self) {
    // The length is fixed here, so samples recorded later are not part of this list.
    self->setSize(uint32_t(call.core.sampler->getSamples().size()));
}

Atom SampleListObject::nextValue(int32_t) {
    const Sampler& sampler = *core().sampler;
    ScriptObject* sample = nullptr;
    // Both limits are needed: the size stops the walk before newer samples, and the present count
    // guards against samples that have been cleared or dropped since.
    if (position_ < size_ && position_ < sampler.getSamples().size())
        sample = makeSample(PlayerToplevel::of(this), sampler.getSamples()[position_++]);
    if (sample) return sample->atom();
    // Reached at the end and also when makeSample() gives null. Moving to the end keeps the walk
    // finished, even if the sampler fills up again.
    position_ = size_;
    return Atom::undefined();
}

Atom NewObjectSampleNatives::get_object(NativeCall&, NewObjectSampleObject* self) {
    auto* living = self->allocated ? static_cast<ScriptableObject*>(self->allocated->get()) : nullptr;
    if (living) return living->atom();
    // Lets go of the reference once its object is gone; later calls then answer undefined at once.
    self->allocated = nullptr;
    return Atom::undefined();
}

// --- Objects

double SamplerNatives::getSize(NativeCall&, ScriptObject*, Atom value) {
    if (value.isObject()) return double(value.object()->size());
    if (value.isString()) return double(value.string()->size());
    if (value.isNamespace()) return double(value.ns()->size());
    // A number held as a double counts 8 bytes; what is left, such as a boolean, counts as the
    // atom alone.
    return value.isDouble() ? sizeof(double) : sizeof(Atom);
}

bool SamplerNatives::hasSamples(NativeCall& call, ScriptObject*) {
    return maySample(call) && !call.core.sampler->getSamples().empty();
}

bool SamplerNatives::hasNames(NativeCall& call, ScriptObject*, Atom value) {
    return maySample(call) && value.isObject();
}

void MemberNameListNatives::constructor(NativeCall&, MemberNameListObject* self, Atom object,
                                        bool instanceNames) {
    // The value has to be an object, which hasNames() tells beforehand. For a class, instanceNames
    // chooses the members of its instances; a type without itraits lists its own members either
    // way.
    const Traits* type = object.object()->traits();
    self->list(instanceNames && type->itraits ? type->itraits.get() : type);
}

void MemberNameListObject::list(const Traits* type) {
    type_ = type;
    // Goes from the type up through its bases, so its own members come first, and a name bound at
    // several levels appears once for each. The names are gathered in one go, and nextValue() only
    // steps through them.
    for (; type; type = type->base) {
        type->bindings.forEach([this](const auto& entry) {
            if (core().finds(entry.since())) names_.emplace_back(entry.name(), entry.ns());
        });
    }
    size_ = uint32_t(names_.size());
}

Atom MemberNameListObject::nextValue(int32_t) {
    if (position_ >= size_) return Atom::undefined();
    const auto [name, ns] = names_[position_++];
    return QNameObject::make(toplevel(), Multiname(ns, name, true))->atom();
}

bool SamplerNatives::isGetterSetter(NativeCall& call, ScriptObject*, Atom object, QNameObject* name) {
    const PlayerToplevel& top = PlayerToplevel::of(call);
    if (!object.isObject()) top.throwArgumentError(ErrorId::kInvalidArgument, "object");
    if (!name) top.throwArgumentError(ErrorId::kInvalidArgument);
    // Looks at the members of the type, not at properties added to the object while running.
    return top.getBinding(object.object()->traits(), memberName(call.core, *name)).isAccessor();
}

// --- Calls

double SamplerNatives::_getInvocationCount(NativeCall& call, ScriptObject*, Atom value, QNameObject* name,
                                           uint32_t kind) {
    enum : uint32_t { kGetter = 1, kSetter = 2 };
    // The arguments decide what is counted. An object alone must be a class, and its init method
    // is counted; a name alone is looked up in the global object of its script; with both, the
    // name is a member of the object. Whatever has no count gives -1.
    if (!maySample(call)) return -1;
    const PlayerToplevel& top = PlayerToplevel::of(call);
    ScriptObject* object = value.isObject() ? value.object() : nullptr;
    if (object && !name)
        return call.core.istype(value, call.core.traits.classType) ? countOf(object->vtable->init) : -1;
    if (!name) return -1;
    const Multiname member = memberName(call.core, *name);
    if (!object) object = globalOf(top, member);
    if (!object) return -1;

    const Binding binding = top.getBinding(object->traits(), member);
    const VTable& table = *object->vtable;
    if (binding.isMethod()) return countOf(table.method(binding.index()));
    // A slot counts only while it holds a function, and the number is that of the function,
    // whichever way it was called.
    if (binding.isSlot()) return countOfFunction(top, object->getSlotAtom(binding.index()));
    if (binding.isAccessor()) {
        // An accessor has two methods, so the kind has to name one: asking for the setter of a
        // read-only property gives -1, as does any other kind.
        if (kind == kGetter && binding.hasGetter()) return countOf(table.method(binding.getterId()));
        if (kind == kSetter && binding.hasSetter()) return countOf(table.method(binding.setterId()));
        return -1;
    }
    // Reached when the type has no such member: a dynamic object may still hold a function under
    // that name.
    return object->isDynamic() ? countOfFunction(top, object->getMultinameProperty(member)) : -1;
}

}  // namespace ork2
