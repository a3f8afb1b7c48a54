#include "vm2/core/core.h"

#include <cassert>
#include <new>

#include "memory/page_heap.h"
#include "memory/script_thread.h"
#include "vm2/core/core_classes.h"
#include "vm2/core/domain.h"
#include "vm2/core/number_text.h"
#include "vm2/core/pool.h"
#include "vm2/core/unicode_utils.h"
#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/env.h"
#include "vm2/exec/late/site.h"
#include "vm2/exec/sampler.h"
#include "vm2/kob/native_library.h"
#include "vm2/kob/parser.h"
#include "vm2/kob/static_profiler.h"

namespace ork2 {
namespace {

// Scripts meet their limit this much before native code meets the thread's. So a recursion that passes
// through the player always ends in an error that scripts can catch, whichever frames are the larger.
constexpr uintptr_t kRoomForEmbedding = 64 * 1024;

// Pages in use before the collector begins: starting the libraries should not need it.
constexpr uint32_t kStartThreshold = 768;

constexpr struct {
    String* ConstantStrings::*field;
    std::string_view text;
} kConstantStrings[] = {
    {&ConstantStrings::empty, ""},
    {&ConstantStrings::asterisk, "*"},
    {&ConstantStrings::undefined, "undefined"},
    {&ConstantStrings::null, "null"},
    {&ConstantStrings::trueText, "true"},
    {&ConstantStrings::falseText, "false"},
    {&ConstantStrings::constructor, "constructor"},
    {&ConstantStrings::toString, "toString"},
    {&ConstantStrings::toLocaleString, "toLocaleString"},
    {&ConstantStrings::valueOf, "valueOf"},
    {&ConstantStrings::length, "length"},
    {&ConstantStrings::callee, "callee"},
    {&ConstantStrings::uri, "uri"},
    {&ConstantStrings::prefix, "prefix"},
    {&ConstantStrings::global, "global"},
    {&ConstantStrings::object, "object"},
    {&ConstantStrings::function, "function"},
    {&ConstantStrings::xml, "xml"},
    {&ConstantStrings::boolean, "boolean"},
    {&ConstantStrings::number, "number"},
    {&ConstantStrings::string, "string"},
};

// Calls `use` with the text in UTF-16, which for the usual short name needs no String.
template <class Use>
String* withUnits(GC* gc, std::string_view utf8, Use use) {
    constexpr size_t kShort = 256;
    if (utf8.size() > kShort) return use(String::fromUTF8(gc, utf8)->view());
    char16_t units[kShort];
    UnicodeUtils::utf8ToUtf16(utf8, units);
    return use(Text(units, UnicodeUtils::utf8Length(utf8)));
}

size_t bytesOfPages(const void* block) {
    const PageHeap& heap = PageHeap::instance();
    return size_t{heap.blockSize(block)} * heap.pageSize;
}

}  // namespace

void* OrkCore::operator new(size_t size) {
    PageHeap& heap = PageHeap::instance();
    void* block = heap.allocPages(uint32_t((size + heap.pageSize - 1) / heap.pageSize), true);
    if (!block) throw std::bad_alloc();
    return block;
}

void OrkCore::operator delete(void* p) {
    PageHeap::instance().freePages(p);
}

OrkCore::OrkCore(GC* gc)
    : GCRootRegion(gc, this, bytesOfPages(this)),
      GCObserver(gc),
      gc(gc),
      stackLimit(script_thread::stackLimit() + kRoomForEmbedding),
      console(*this),
      sampler(std::make_unique<Sampler>(*this)) {
    gc->core = this;
    gc->startThreshold = std::max(gc->startThreshold, kStartThreshold);
    makeConstants();
}

OrkCore::~OrkCore() {
    assert(script_thread::isCurrent());
    sampler->stopSampling();
    PropertySite::forgetGuests(*gc);
    if (gc->workHook == dynamicProfiler.get()) gc->workHook = nullptr;
    gc->core = nullptr;
}

void OrkCore::startStaticProfile() {
    staticProfiler = std::make_unique<StaticProfiler>();
}

void OrkCore::startDynamicProfile() {
    dynamicProfiler = std::make_unique<DynamicProfiler>();
    gc->workHook = dynamicProfiler.get();
}

void OrkCore::printProfiles() {
    if (staticProfiler) staticProfiler->report(console);
    if (dynamicProfiler) dynamicProfiler->report(console);
}

void OrkCore::makeConstants() {
    for (const auto& [field, text] : kConstantStrings) names.*field = internStringUTF8(text);
    for (char16_t unit = 0; unit < kCachedChars; ++unit) charStrings[unit] = internChars({&unit, 1});
    nan = boxDouble(makeNaN());
    publicNamespace = internNamespace(newNamespace(names.empty));
    coreNamespace = internNamespace(newNamespace(internStringUTF8(kCoreNamespaceUri)));
}

void OrkCore::initBuiltinPool() {
    assert(!builtinPool);
    builtinDomain = gcNew<Domain>(gc, 0, nullptr);
    builtinPool = parseLibrary(*this, nullptr, builtinDomain, kCoreLibrary);
    for (MethodInfo* method : builtinPool->methods) method->flags |= MethodInfo::kBuiltin;
}

void OrkCore::presweep() {
    PropertySite::forgetGuests(*gc);
    strings_.prune();
    namespaces_.prune();
}

void OrkCore::text(const char* message) {
    console.write(message);
}

void OrkCore::attend(MethodEnv* env) {
    if (attention & kSampleDue) sampler->sample();
    if (!env->method->is(MethodInfo::kBuiltin)) checkInterrupt();
}

// For the first caller outside of the libraries, or for whoever runs if there is none. While a library starts
// the interrupt waits: its classes would stay half made, and the error needs one of them.
void OrkCore::interruptScript() {
    MethodEnv* caller = nullptr;
    for (const CallStackNode* node = callStack; node; node = node->next) {
        if (!node->env) continue;
        if (node->env->method->is(MethodInfo::kStartsLibrary)) return;
        const bool isOutside = !node->env->method->pool->isBuiltin;
        if (!caller || isOutside) caller = node->env;
        if (isOutside) break;
    }
    if (!caller) return;
    attention &= ~kInterruptDue;
    interrupt(caller);
}

void* OrkCore::allocRecord(uint64_t size) {
    void* block = size < INT32_MAX ? gc->alloc(uint32_t(size), GC::kRecord) : nullptr;
    if (!block) throwOutOfMemory();
    return block;
}

String* OrkCore::internFresh(String* s) {
    assert(script_thread::isCurrent());
    const uint32_t hash = StringTable::hash(s->view());
    if (String* known = strings_.find(s->view(), hash)) {
        s->rememberTwin(known);
        return known;
    }
    strings_.insert(s, hash);
    return s;
}

String* OrkCore::internChars(std::u16string_view text) {
    assert(script_thread::isCurrent());
    const uint32_t hash = StringTable::hash(text);
    if (String* known = strings_.find(text, hash)) return known;
    String* s = String::fromChars(gc, text);
    if (!s->isInterned()) strings_.insert(s, hash);
    return s;
}

String* OrkCore::internStringUTF8(std::string_view utf8) {
    return withUnits(gc, utf8, [&](Text text) { return internChars(text); });
}

String* OrkCore::internInt(int32_t i) {
    return internChars(NumberText::ofInteger(i));
}

String* OrkCore::internUint(uint32_t u) {
    return internChars(NumberText::ofInteger(u));
}

Namespace* OrkCore::newNamespace(String* uri, Namespace::Kind kind) {
    uri = internString(uri);
    return gcNew<Namespace>(gc, 0, uri->empty() ? uri->atom() : Atom::undefined(), uri, kind);
}

Namespace* OrkCore::internNamespace(Namespace* ns) {
    return ns->isPrivate() ? ns : namespaces_.intern(ns);
}

}  // namespace ork2
