/*
 * Puts data of scripts on the system clipboard and reads from it. What scripts write goes into one
 * list for the whole process, and its types are offered to the host again after each addition. An
 * entry has its bytes, or a ClipboardAccess that can get them: when the host asks for such a type,
 * provide() calls render(), which runs the script function kept for it, and that function delivers
 * by writing the same type. Reading does not touch the list but asks the host, and needs
 * `mayRead`.
 */
#include "api/desktop/clipboard.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "api/desktop/clipboard.natives.h"
#include "api/integration/abstract_class.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "api/utils/byte_array.h"
#include "platform/host/clipboard.h"
#include "player/core/devices.h"
#include "player/core/player.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// One for the program's life: what scripts copy outlasts their movie.
class CopiedData final : public host::ClipboardSource {
  public:
    // Never deleted, so no destructor runs at exit while the host may still have the pointer that
    // offer() gave it.
    static CopiedData& get() {
        static CopiedData* const data = new CopiedData;
        return *data;
    }

    void put(const std::string& type, std::string bytes) {
        find(type).bytes = std::move(bytes);
        offer();
    }
    // Replaces the entry whole, so bytes written earlier for this type are dropped.
    void putLater(const std::string& type, ClipboardAccess* renderer) {
        find(type) = {type, "", renderer};
        offer();
    }
    void clear() {
        entries_.clear();
        host::offerClipboard({}, nullptr);
    }
    // The entry stays in the list and its type stays on offer; asking for it then gives what bytes
    // there are, without a call into the dead service.
    void forget(const ClipboardAccess* renderer) {
        for (Entry& entry : entries_) {
            if (entry.renderer == renderer) entry.renderer = nullptr;
        }
    }

    std::string provide(const std::string& type) override {
        // The renderer is taken out before it is called, so a second request does not run it
        // again. The entry is looked up anew afterwards because the script may have written other
        // types, and a growing vector moves its entries.
        if (ClipboardAccess* renderer = std::exchange(find(type).renderer, nullptr)) renderer->render(type);
        return find(type).bytes;
    }
    // Unlike clear(), this offers nothing to the host.
    void lost() override { entries_.clear(); }

  private:
    struct Entry {
        std::string type, bytes;
        ClipboardAccess* renderer = nullptr;  // that makes the bytes; null: they are there
    };

    // Adds an empty entry for an unknown type. The reference holds until the list next grows or is
    // cleared.
    Entry& find(const std::string& type) {
        const auto found = std::ranges::find(entries_, type, &Entry::type);
        if (found != entries_.end()) return *found;
        return entries_.emplace_back(Entry{type, {}, nullptr});
    }
    // Hands over the full list of types each time, in the order in which they were first put.
    void offer() {
        std::vector<std::string> types;
        for (const Entry& entry : entries_) types.push_back(entry.type);
        host::offerClipboard(types, this);
    }

    std::vector<Entry> entries_;
};

}  // namespace

ClipboardAccess::ClipboardAccess(PlayerVmCore& core) : ApiService(core), renderers_(core.gc) {}

ClipboardAccess::~ClipboardAccess() {
    // The list outlives this service and has plain pointers to it.
    CopiedData::get().forget(this);
}

// The two lists belong together by index. A second function for a type takes the place of the
// first, and the type is added only if its renderer could be, so the indices keep matching.
void ClipboardAccess::renderLater(const std::string& type, ScriptObject& function,
                                  PlayerCodeContext& asking) {
    const Renderer renderer{&function, &asking};
    const auto found = std::ranges::find(types_, type);
    if (found != types_.end()) {
        renderers_[uint32_t(found - types_.begin())] = renderer;
    } else if (renderers_.add(renderer)) {
        types_.push_back(type);
    }
    CopiedData::get().putLater(type, this);
}

void ClipboardAccess::render(const std::string& type) {
    const auto found = std::ranges::find(types_, type);
    if (found == types_.end()) return;
    const uint32_t index = uint32_t(found - types_.begin());
    // Copied and removed from both lists before the call: a function runs once, and it may itself
    // hand over a new one for the same type.
    const Renderer renderer = renderers_[index];
    renderers_.removeAt(index);
    types_.erase(found);
    // Runs in the context of the code that handed the function over, not of whatever runs when the
    // host asks. The result is ignored, as the bytes arrive through write().
    enterScripts(core_, nullptr, renderer.context, [&] {
        Atom receiver[] = {Atom::null()};
        renderer.function->call(0, receiver);
    });
}

// --- Natives

ArrayObject* ClipboardDataNatives::get_types(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Unwound<std::vector<std::string>> types(host::clipboardTypes());
    ArrayObject* const result = ArrayObject::make(top);
    for (const std::string& type : *types) result->push(top.toAtom(type));
    return result;
}

ByteArrayObject* ClipboardDataNatives::read(NativeCall& call, AbstractClass* self, String* type) {
    // The types can be listed without this permission, the data cannot be read.
    if (!get_isReadable(call, self)) call.toplevel().throwSecurityError(ErrorId::kClipboardReadOutsidePaste);
    Unwound<std::string> data{std::string()};
    const std::string name = type->toUTF8();
    // Null tells the script that the host gave no data of this type.
    if (!host::readClipboard(name, &*data)) return nullptr;
    return ByteArrayObject::make(PlayerToplevel::of(call),
                                 {reinterpret_cast<const uint8_t*>(data->data()), data->size()});
}

void ClipboardDataNatives::write(NativeCall&, AbstractClass*, String* type, ByteArrayObject* data) {
    // The bytes are copied, so later changes to the array do not reach the clipboard.
    const std::span<const uint8_t> bytes = std::as_const(*data).bytes();
    CopiedData::get().put(type->toUTF8(), std::string(bytes.begin(), bytes.end()));
}

void ClipboardDataNatives::writeLater(NativeCall& call, AbstractClass*, String* type, ClassClosure* render) {
    PlayerVmCore::of(call.core).service<ClipboardAccess>().renderLater(
        type->toUTF8(), *render, PlayerToplevel::of(call).codeContext());
}

void ClipboardDataNatives::clear(NativeCall&, AbstractClass*) {
    CopiedData::get().clear();
}

bool ClipboardDataNatives::get_isReadable(NativeCall& call, AbstractClass*) {
    return PlayerVmCore::of(call.core).service<ClipboardAccess>().mayRead;
}

// True if the user action now being handled is meant for the code that asks.
bool ClipboardDataNatives::get_isWritable(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    return top.player().devices.actionHere().isFor(&askerOf(call));
}

// Makes eight bytes: the process number in network order, then a running number in the machine's
// own. For process 0x1234 the first four are 00 00 12 34. Counting starts at 1, which leaves 0 to
// mean "none" in referredThing().
ByteArrayObject* ClipboardDataNatives::makeReference(NativeCall& call, AbstractClass*) {
    static uint32_t last = 0;
    const uint32_t words[] = {htonl(uint32_t(getpid())), ++last};
    uint8_t bytes[sizeof words];
    std::memcpy(bytes, words, sizeof words);
    return ByteArrayObject::make(PlayerToplevel::of(call), bytes);
}

// Gives the running number back, or 0 if the length is not eight or another process made the
// reference. The number needs no change of byte order, since it is read by the process that wrote
// it.
uint32_t ClipboardDataNatives::referredThing(NativeCall&, AbstractClass*, ByteArrayObject* reference) {
    const std::span<const uint8_t> bytes = std::as_const(*reference).bytes();
    uint32_t words[2];
    if (bytes.size() != sizeof words) return 0;
    std::memcpy(words, bytes.data(), sizeof words);
    return words[0] == htonl(uint32_t(getpid())) ? words[1] : 0;
}

}  // namespace ork2
