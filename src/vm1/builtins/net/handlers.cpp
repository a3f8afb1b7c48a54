/*
 * Carries statuses, answers and calls from the network to the handlers of scripts, and turns
 * script arguments into AMF bytes for the way out. Incoming values are read within a HandlerScope
 * of the receiving object, the handler is found and called there, and queued scripts run after
 * that scope has closed. What a server may call by name is decided in methodForServer, for plain
 * calls and remoting alike. Statuses go through tellStatus, which can pass an unheard error on to
 * the System object.
 */
#include <algorithm>
#include <string_view>

#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "security/scoped_context.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/interp/library_calls.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

Ork1Object* findSystemObject(Ork1Machine& machine) {
    Ork1Object* const global = machine.getGlobalObject(true);
    Ork1Atom system;
    // Falls back to the global object if "System" is absent or no object, so null means that there
    // is no global object either.
    return global && machine.getMemberByName(global, "System", &system) && system.isObject() ? system.object()
                                                                                             : global;
}

namespace {

// Bounds the fixed array in callMethodFromOutside as well as the elements that takeRemotingCall
// spreads.
constexpr uint32_t kMostArguments = 64;

bool hasMethod(Ork1Object& object, const char* name) {
    Ork1Atom handler;
    // Being an object is enough; whether it can be called is not checked.
    return object.player().ork1->getMemberByName(&object, name, &handler) && handler.isObject();
}

// A movie has put the member there: what the class library puts into objects is hidden.
bool isPutThere(Ork1Object& object, Ork1Atom name) {
    const Ork1Property* const own = object.findProperty(name);
    return own && !(own->attributes() & kDontEnumerate);
}

// What a server calls by this name: a method that a movie has written. What the class library can do is not
// for servers to ask, unless a movie has put it, or given it another name, in a place that is meant for them.
// Null: none.
Ork1Object* methodForServer(Ork1Object& object, const std::string& name, bool isMeantForServers) {
    if (name.empty()) return nullptr;
    Ork1Machine& machine = *object.player().ork1;
    const Ork1Atom key = machine.makeName(name.c_str());
    Ork1Atom method;
    if (!machine.getMemberOrVariable(&object, key, &method) || !method.isObject()) return nullptr;
    Ork1Object* const function = method.object();
    // A function written by a movie passes wherever it was found; the rules below concern those of
    // the class library.
    if (!isLibrarys(*function)) return function;
    const Ork1Atom librarys = function->functionName;
    // A library function without a recorded name counts as renamed. One recorded as "trace" but
    // stored as "log" is renamed when asked for as "log"; asked for as "trace", it must have been
    // put into this very object by the movie.
    const bool isRenamed = !librarys.isNonEmptyName() || !machine.isSameName(key.text(), librarys);
    return isMeantForServers && (isRenamed || isPutThere(object, key)) ? function : nullptr;
}

// True: somebody has heard it.
bool tellStatus(Ork1Object& object, Ork1Atom info, bool isError) {
    Ork1Machine& machine = *object.player().ork1;
    // The object itself comes first. Without a handler there, an error goes to the System object,
    // while any other status ends unheard.
    Ork1Object* const listener = hasMethod(object, "onStatus") ? &object
                                 : isError                     ? findSystemObject(machine)
                                                               : nullptr;
    if (!listener || !hasMethod(*listener, "onStatus")) return false;
    machine.callHandler(listener, "onStatus", {info});
    return true;
}

bool isErrorStatus(Ork1Atom info) {
    Ork1Atom level;
    // The level must be a text and match exactly: "Error" would not count.
    return info.isObject() && info.object()->player().ork1->getMemberByName(info.object(), "level", &level) &&
           level.isText() && std::string_view(level.text()->utf8()) == "error";
}

// The second of the values of an answer, as its receiver sees it.
Ork1Atom readAnswer(Ork1Machine& machine, std::span<const uint8_t> values) {
    Ork1AmfReader reader(machine, values);
    // Read for its effect on the stream alone, as the answer begins where this value ends. If
    // nothing follows, the receiver gets undefined.
    reader.readValue();
    return reader.stream.remaining() ? reader.readValue() : Ork1Atom::undefined();
}

class Ork1Responder final : public CallResponder, public MadeOnRequest {
  public:
    explicit Ork1Responder(Ork1Object& object) : MadeOnRequest(object.player()) { object_ = &object; }

    void onAnswer(bool isError, std::span<const uint8_t> values) override {
        // If the clip has gone in the meantime, the answer is dropped without notice.
        if (!object()) return;
        Player& player = object_->player();
        {
            const HandlerScope scope(*object_, requester.guest());
            const Ork1Atom answer = readAnswer(*player.ork1, values);
            player.ork1->callHandler(object_, isError ? "onStatus" : "onResult", {answer});
        }
        player.runQueuedScripts();
    }

    Ork1Object* object() const {  // null: a clip that has gone
        // Objects that don't belong to a clip count as there in any case. One that does needs its
        // display object, even though the member still holds the script object.
        const bool isThere = !(object_->flags & Ork1Object::kOfClip) || object_->getDisplayObject();
        return isThere ? object_.get() : nullptr;
    }

  private:
    Member<Ork1Object> object_;
};

}  // namespace

void sendStatusEvent(Ork1Object& object, const NetStatus& status, Ork1Object* stream) {
    Player& player = object.player();
    {
        const HandlerScope scope(object);
        Ork1Object* const info = player.ork1->newPlainObject();
        if (!info) return;
        auto add = [&](const char* name, const std::string& text) {
            // Empty texts are left out unless the status asks for all members. With an empty
            // "details" and hasAllMembers false, a script finds no such member at all.
            if (!text.empty() || status.hasAllMembers) info->setStringMemberByName(name, text.c_str());
        };
        add("code", status.code);
        add("level", status.level());
        add("description", status.description);
        add("details", status.details);
        if (stream) info->setMemberByName("stream", Ork1Atom::rawObject(stream));
        tellStatus(object, Ork1Atom::rawObject(info), status.isError());
    }
    player.runQueuedScripts();
}

void sendServerStatus(Ork1Object& object, std::span<const uint8_t> values) {
    Player& player = object.player();
    {
        const HandlerScope scope(object);
        const Ork1Atom info = readAnswer(*player.ork1, values);
        // The server's own value tells whether this is an error, and so whether the System object
        // may hear it.
        tellStatus(object, info, isErrorStatus(info));
    }
    player.runQueuedScripts();
}

std::optional<std::vector<uint8_t>> callMethodFromOutside(Ork1Object& object, const ClientCall& call) {
    Player& player = object.player();
    Ork1Machine& machine = *player.ork1;
    std::optional<std::vector<uint8_t>> result;
    {
        const HandlerScope scope(object);
        // If no method may be called, the result stays empty, which differs from a method that
        // returns nothing: its undefined is written as a value.
        if (Ork1Object* const method = methodForServer(object, std::string(call.name), true)) {
            Ork1AmfReader reader(machine, call.values);
            Ork1Atom arguments[kMostArguments];
            uint32_t count = 0;
            // Values beyond the first 64 stay unread, so the array can't overflow.
            while (reader.stream.remaining() && count < kMostArguments)
                arguments[count++] = reader.readValue();
            askWhoMayUse(object);
            const Ork1Atom answer = machine.callObject(method, &object, arguments, count);
            Ork1AmfWriter writer(machine);
            writer.writeValue(answer);
            // The answer is in bytes before the queued scripts run, so what they change can't
            // alter it.
            result = std::move(writer.stream.bytes);
        }
    }
    player.runQueuedScripts();
    return result;
}

// Results, statuses and errors have their handlers; any other method gets the elements of the value.
NetConnection::Taken takeRemotingCall(Ork1Object& client, const NetConnection::RemotingCall& call) {
    Player& player = client.player();
    Ork1Machine& machine = *player.ork1;
    NetConnection::Taken taken;
    {
        const HandlerScope scope(client);
        Ork1AmfReader reader(machine, call.values);
        const Ork1Atom value = reader.readValue();
        if (reader.stream.failed()) return taken;
        // How much this one value took: of 120 bytes with 45 remaining, 75. It is set before a
        // method is sought, so it holds for calls that nobody handles too.
        taken.byteCount = call.values.size() - reader.stream.remaining();

        Ork1Object* target = &client;
        // Declared out here so that the scope of a responder, once opened, lasts through the call
        // below.
        std::optional<HandlerScope> responders;
        if (!call.path.empty()) {
            target = machine.resolveTargetPath(&client, std::string(call.path).c_str());
            if (!target && call.responder) {
                // The cast is unchecked: a responder given here must come from makeResponder. It
                // is asked only if the path leads to no object, and its own object may be gone as
                // well.
                target = static_cast<Ork1Responder*>(call.responder)->object();
                if (target) responders.emplace(*target);
            }
        }
        const std::string method(call.method);
        // The three names are special in bodies alone; a header with such a name is an ordinary
        // call.
        const bool isAnswer =
            call.isBody && (method == "onResult" || method == "onStatus" || method == "onError");
        const bool isError =
            isAnswer && (method == "onError" || (method == "onStatus" && isErrorStatus(value)));
        // A path leads to all that the movie has, and there it may have put aside what it replaces.
        const bool isMeant = isAnswer || target == &client;
        if (Ork1Object* const function = target ? methodForServer(*target, method, isMeant) : nullptr) {
            // An array of three elements in an ordinary body becomes three arguments, one of 100
            // is cut to 64, and a value that is no object gives none. Headers and answers pass the
            // value whole, as one argument.
            const bool isSpread = call.isBody && !isAnswer;
            std::vector<Ork1Atom> arguments;
            if (!isSpread) arguments.push_back(value);
            const int32_t count = isSpread && value.isObject() ? value.object()->getLength() : 0;
            for (int32_t i = 0; i < std::min(count, int32_t(kMostArguments)); ++i) {
                Ork1Atom element;
                // Whether the element could be read is not asked. Its place is filled regardless,
                // so that later arguments keep their positions.
                value.object()->getElement(i, &element);
                arguments.push_back(element);
            }
            askWhoMayUse(*target);
            machine.callObject(function, target, arguments.data(), uint32_t(arguments.size()));
            taken.isHandled = true;
        } else if (isError) {
            // An error that found no handler at its target gets a second chance with the client
            // and then the System object. Results and ordinary calls don't.
            taken.isHandled = tellStatus(client, value, true);
        }
    }
    player.runQueuedScripts();
    return taken;
}

CallResponder* makeResponder(Ork1NativeCall& call) {
    const Ork1Atom given = call.argument(1);
    const Timeline* const clip = call.machine().clipOf(given);
    // A clip is replaced by its script object before it is opened. If nothing can be opened there
    // is no responder, and the caller gets null.
    Ork1Object* const object = call.openObject(clip ? Ork1Atom::rawObject(clip->scriptObject) : given);
    return object ? gcNew<Ork1Responder>(call.player.gc, 0, *object) : nullptr;
}

// --- Values to send

std::vector<uint8_t> writeArguments(Ork1NativeCall& call, uint32_t first) {
    // Stays in force until the return, so it covers the reading of the values as they are written.
    const ExactRights together(call.player, call.asker());
    Ork1AmfWriter writer(call.machine());
    for (uint32_t i = first; i < call.argumentCount; ++i) writer.writeValue(call.arguments[i].plain());
    return std::move(writer.stream.bytes);
}

std::vector<uint8_t> writeArgumentsAsArray(Ork1NativeCall& call, uint32_t first) {
    const ExactRights together(call.player, call.asker());
    // Asks for strict arrays, which the other two writers don't. The arguments form one value
    // here, an empty array if none follow "first".
    Ork1AmfWriter writer(call.machine(), Ork1AmfWriter::Arrays::kStrictWherePossible);
    Ork1Object* const all = call.machine().newArray();
    for (uint32_t i = first; all && i < call.argumentCount; ++i) all->arrayPush(call.arguments[i].plain());
    writer.writeValue(Ork1Atom::rawObject(all));
    return std::move(writer.stream.bytes);
}

// Writes the arguments as if that many objects had gone before them. AMF refers to a repeated
// object by its number in the order of writing, so with two objects ahead, the first object among
// the arguments must count as the third. The placeholders are written to advance that count, then
// their bytes are cut off. The number must not be negative, as the loop stops at zero.
std::vector<uint8_t> writeArgumentsBehind(int objects, Ork1NativeCall& call, uint32_t first) {
    const ExactRights together(call.player, call.asker());
    Ork1AmfWriter writer(call.machine());
    while (objects--) writer.writeValue(Ork1Atom::rawObject(call.machine().newPlainObject()));
    const size_t start = writer.stream.bytes.size();
    for (uint32_t i = first; i < call.argumentCount; ++i) writer.writeValue(call.arguments[i].plain());
    writer.stream.bytes.erase(writer.stream.bytes.begin(), writer.stream.bytes.begin() + long(start));
    return std::move(writer.stream.bytes);
}
