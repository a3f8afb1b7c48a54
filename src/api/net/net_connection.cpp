/*
 * Connects script objects to servers, gateways and peers. Natives write arguments as AMF and hand
 * them to the object's record; what comes back passes through Ork2NetConnection to the script
 * object, which enters scripts in a kept context and then raises a status event, answers a
 * responder or calls a method of the client. Values are read inside that entry, so bad input ends
 * one call and not the connection's work. A connection must be usable before `call` or the
 * channel's properties; `connect` is refused during a status event.
 */
#include "api/net/net_connection.h"

#include "api/display/movie_clip.natives.h"
#include "api/events/raise.h"
#include "api/integration/toplevel.h"
#include "api/net/net_connection.natives.h"
#include "api/net/net_stream.h"
#include "foundation/strings/byte_text.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"
#include "peer/glue/peer_connection.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/objects/function.h"

namespace ork2 {

namespace {

// Sizes the argument arrays below, which have one more slot for the receiver: 65 in all. The loops
// that fill them must stop at this number.
constexpr uint32_t kMostArguments = 64;  // of a call from outside

// Carries what the connection reports to its script object, and supplies the settings that the
// connection asks for.
class Ork2NetConnection final : public NetConnection {
  public:
    explicit Ork2NetConnection(NetConnectionObject& object)
        : NetConnection(PlayerToplevel::of(&object).player(), object.codeContext->movie) {
        object_ = &object;
    }
    uint32_t objectEncoding() const override { return object_->objectEncoding; }

  private:
    void onStatus(const NetStatus& status) override {
        // Stream id 0 stands for the connection itself. An id that finds no stream also gives
        // null, and the event then has no `stream` member.
        NetStream* const stream = status.streamId ? findStream(status.streamId) : nullptr;
        object_->dispatchNetStatus(status, stream ? &objectOf(*stream) : nullptr);
    }
    void onServerStatus(std::span<const uint8_t> values) override { object_->dispatchServerStatus(values); }
    CallResult callClient(const ClientCall& call) override { return object_->callClient(call); }
    Taken takeRemoting(const RemotingCall& call) override { return object_->takeRemoting(call); }
    uint32_t mostPeers() override { return object_->mostPeers(); }

    Member<NetConnectionObject> object_;
};

// The first value is read just to get past it; the answer is the second. Values null, 5 give 5,
// and a lone null gives undefined.
Atom readAnswer(PlayerToplevel& top, std::span<const uint8_t> values) {
    Unwound<AmfReader> reader(top, values);
    reader->readAmf0();
    return reader->bytesAvailable() ? reader->readAmf0() : Atom::undefined();
}

Atom memberOf(PlayerToplevel& top, Atom object, std::string_view name) {
    return top.getPublicProperty(object, top.core().internStringUTF8(name));
}

// Waits for the answer to one call. The context is taken when the call is made, since other code
// may be running when the answer arrives.
class Ork2Responder final : public CallResponder {
  public:
    Ork2Responder(PlayerToplevel& top, ScriptObject& responder) {
        responder_ = &responder;
        codeContext_ = &top.contextForLater();
    }

    void onAnswer(bool isError, std::span<const uint8_t> values) override {
        PlayerToplevel& top = PlayerToplevel::of(responder_.get());
        enterScripts(top.vm(), "[netResult]", codeContext_,
                     [&] { answer(isError, readAnswer(top, values)); });
    }
    // True: somebody has heard it.
    bool answer(bool isError, Atom value) {
        PlayerToplevel& top = PlayerToplevel::of(responder_.get());
        // Looked up by name when the answer comes, so any object can be a responder, and one
        // without the method is passed over without an error.
        const Atom function = memberOf(top, responder_->atom(), isError ? "onStatus" : "onResult");
        // Slot 0 is the receiver, here null; the count of 1 below covers the value alone.
        Atom argv[] = {Atom::null(), value};
        if (function.isObject()) top.op_call(function, 1, argv);
        return function.isObject();
    }

  private:
    Member<ScriptObject> responder_;
    Member<PlayerCodeContext> codeContext_;
};

}  // namespace

// A call without a responder gives null, so code that later gets one has to test for it.
CallResponder* makeResponder(PlayerToplevel& toplevel, ScriptObject* responder) {
    return responder ? gcNew<Ork2Responder>(toplevel.core().gc, 0, toplevel, *responder) : nullptr;
}

// Gives the bare values one after another, with no count before them.
std::vector<uint8_t> writeMessageValues(PlayerToplevel& toplevel, uint32_t objectEncoding, Rest values) {
    Unwound<AmfWriter> writer(toplevel, objectEncoding);
    for (const Atom value : values) writer->writeMessageValue(value);
    return std::move(writer->stream.bytes);
}

// --- What both hear

NetEndpointObject::NetEndpointObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    // The object serves as its own client until a script sets another, so methods on a subclass
    // can be called from outside.
    client = atom();
    codeContext = clientContext = &PlayerToplevel::of(this).contextForLater();
    captureCreationStack();
}

// Falls back to the running code's context when no joint one can be had for the setter and the
// maker, so callers always get a context.
PlayerCodeContext& contextWithSetter(PlayerToplevel& toplevel, PlayerCodeContext& maker) {
    PlayerCodeContext* const both = toplevel.contextForWork(*maker.securityContext);
    return both ? *both : toplevel.codeContext();
}

void NetEndpointObject::setClient(Atom value) {
    if (value.isNullOrUndefined()) toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    client = value;
    // Starts from the maker's context each time and not from the previous `clientContext`, so
    // setting clients repeatedly does not pile up contexts.
    clientContext = &contextWithSetter(PlayerToplevel::of(this), *codeContext);
}

// The info is made inside the script entry, in the maker's context, because making it reads or
// creates script values. If it is no object, no event is sent.
template <class MakeInfo>
void NetEndpointObject::dispatchStatus(MakeInfo makeInfo) {
    // `connect` throws while this is set, which keeps a status handler from reconnecting from
    // within the event.
    isInStatusEvent = true;
    enterScripts(PlayerToplevel::of(this).vm(), "[netStatus]", codeContext, [&] {
        const Atom info = makeInfo(PlayerToplevel::of(this));
        if (info.isObject()) dispatchNetStatusEvent(*this, info.object());
    });
    isInStatusEvent = false;
}

void NetEndpointObject::dispatchNetStatus(const NetStatus& status, ScriptObject* stream) {
    dispatchStatus([&](PlayerToplevel& top) {
        ScriptObject* const info = top.newObject();
        auto add = [&](const char* name, std::string_view text) {
            // Empty texts are left out unless the status asks for all members: with an empty
            // description the script finds no `description` at all, not an empty string.
            if (text.empty() && !status.hasAllMembers) return;
            info->setAtomProperty(core().internStringUTF8(name)->atom(), top.toAtom(text));
        };
        add("code", status.code);
        add("level", status.level());
        add("description", status.description);
        add("details", status.details);
        if (stream) info->setAtomProperty(core().internStringUTF8("stream")->atom(), stream->atom());
        return info->atom();
    });
}

// The server's info object is the second of the values, just as in the answer to a call, so the
// same reader serves.
void NetEndpointObject::dispatchServerStatus(std::span<const uint8_t> values) {
    dispatchStatus([&](PlayerToplevel& top) { return readAnswer(top, values); });
}

// A getter on the client can throw. That error is swallowed and gives undefined, which callers
// treat like a missing method.
Atom memberOfClient(PlayerToplevel& toplevel, Atom client, std::string_view name) {
    Atom member = Atom::undefined();
    tryScript(toplevel.core(), Catch::kSwallow, [&] { member = memberOf(toplevel, client, name); });
    return member;
}

CodeContext* contextForClient(Atom client) {
    if (!contextWithTaker || !client.isObject()) return nullptr;
    const PlayerToplevel& owner = PlayerToplevel::of(client.object());
    const auto* const both = static_cast<const PlayerCodeContext*>(contextWithTaker(owner));
    // Keeps the code context of the client's owner and changes its rights alone, to those of the
    // joint context.
    return both ? &owner.codeContext().withRights(*both->securityContext) : nullptr;
}

// Others call what a movie has written, or put there for them, such as `trace`. What the class library can do
// with the client itself is for its movie only, but they may play a clip: slides follow their lecture so.
// What is no function fails as in any call, and so the movie hears of it.
static bool isForOthers(PlayerToplevel& toplevel, Atom client, ScriptObject& method) {
    const MethodEnv* const env = method.getMethodEnv();
    // A plain function receives the client as its receiver, so it counts as working on it. A
    // method closure keeps its own receiver and counts only if that is the client.
    const bool worksOnClient =
        !method.isMethodClosure() || static_cast<MethodClosure&>(method).savedThis.get() == client;
    // Passes a function without an environment, one the movie wrote, or a library method bound to
    // another object. A library method on the client itself passes only if MovieClip declares it,
    // so one inherited from a base class is refused.
    return !env || !env->isOfLibrary() || !worksOnClient ||
           env->method->declaringTraits == toplevel.vm().classTraits(MovieClipNatives::kClass);
}

// A call that cannot be read, or that the client has no method for, is dropped.
NetEndpoint::CallResult NetEndpointObject::callClient(const ClientCall& call) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    NetEndpoint::CallResult result;
    enterScripts(top.vm(), "[netData]", clientContext, [&] {
        const Atom method = memberOfClient(top, client, call.name);
        // The client goes first as the receiver. `argc` counts the arguments alone, so it is also
        // the index of the last filled slot.
        Atom answer, argv[1 + kMostArguments] = {client};
        uint32_t argc = 0;
        // Reading has its own catch: an error here means bad input and drops the call silently,
        // while an error in the method below is reported to the movie.
        const Exception* const unreadable = tryScript(core(), Catch::kSwallow, [&] {
            Unwound<AmfReader> reader(top, call.values);
            // Where the name is the first of the values it has to be read away, or it would reach
            // the method as its first argument.
            if (call.isNameAmongValues) reader->readAmf0();
            while (reader->bytesAvailable() && argc < kMostArguments) argv[++argc] = reader->readAmf0();
        });
        if (unreadable || !method.isObject() || !isForOthers(top, client, *method.object())) return;
        const CallForTaker forClient(core(), contextForClient(client));
        Exception* const error = tryScript(core(), Catch::kSwallow, [&] {
            answer = top.op_call(method, int32_t(argc), argv);
            // Writing the answer is inside the same catch, so an answer that cannot be written is
            // reported like an error in the method, and the result stays as it began.
            result = writeMessageValues(top, objectEncoding, {&answer, 1});
        });
        if (error) dispatchAsyncErrorEvent(*this, call.name, error->atom);
    });
    return result;
}

// --- Connections

NetConnectionObject::NetConnectionObject(VTable* vtable, ScriptObject* prototype)
    : NetEndpointObject(vtable, prototype) {
    // The base constructor has already set `codeContext`, from which the record's constructor
    // takes the movie.
    record = gcNew<Ork2NetConnection>(core().gc, 0, *this);
    if (!record) PlayerToplevel::of(this).throwMemoryError();
}

// A gateway has no paths: its bodies name a call's responder, or a method of the client.
NetConnection::Taken NetConnectionObject::takeRemoting(const NetConnection::RemotingCall& call) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    NetConnection::Taken taken;
    enterScripts(top.vm(), "[netResult]", clientContext, [&] {
        Atom value;
        const Exception* const unreadable = tryScript(core(), Catch::kSwallow, [&] {
            Unwound<AmfReader> reader(top, call.values);
            // Read before anyone is found to take it, because the caller needs the length even of
            // a value that nobody handles.
            value = reader->readAmf0();
            // The value's own length: of 40 bytes with 28 left unread, it took 12. An unreadable
            // value leaves the count unset here.
            taken.byteCount = call.values.size() - reader->bytesAvailable();
        });
        if (unreadable) return;
        const bool isResult = call.method == "onResult",
                   isStatus = call.method == "onStatus" || call.method == "onError";
        if (call.isBody && (isResult || isStatus)) {
            // The cast relies on `makeResponder` being where this connection's responders come
            // from. For an error the responder's `onStatus` is called, otherwise `onResult`.
            if (call.responder)
                taken.isHandled = static_cast<Ork2Responder*>(call.responder)->answer(isStatus, value);
            // A result that nobody heard ends here. An unheard error goes on to a status event,
            // provided its value is an object that can serve as the info.
            if (taken.isHandled || isResult || !value.isObject()) return;
            dispatchNetStatusEvent(*this, value.object());
            taken.isHandled = true;
        } else if (call.path.empty()) {
            const Atom method = memberOfClient(top, client, call.method);
            if (!method.isObject() || !isForOthers(top, client, *method.object())) return;
            // Set before the call, so a method that throws still counts as having taken the
            // message.
            taken.isHandled = true;
            Atom argv[1 + kMostArguments] = {client, value};
            uint32_t argc = 1;
            if (call.isBody) {  // the value holds the arguments
                ArrayObject* const list = ArrayObject::from(core(), value);
                // A body's list is spread over the arguments: a list of 3 gives argc 3, one of 100
                // is cut to 64, and a value that is no array gives 0. A header keeps its single
                // value.
                argc = list ? std::min(list->length(), kMostArguments) : 0;
                for (uint32_t i = 0; i < argc; ++i) argv[1 + i] = list->_getUintProperty(i);
            }
            const CallForTaker forClient(core(), contextForClient(client));
            top.op_call(method, int32_t(argc), argv);
        }
    });
    return taken;
}

uint32_t NetConnectionObject::mostPeers() {
    uint32_t most = 0;
    enterScripts(PlayerToplevel::of(this).vm(), "[peers]", codeContext, [&] {
        // Read by name from the script object, so a value that the movie has set counts. The
        // conversion may run script code; if that fails, 0 remains.
        most = core().toUint32(memberOf(PlayerToplevel::of(this), atom(), "maxPeerConnections"));
    });
    return most;
}

// Null for a gateway.
RtmpChannel* NetConnectionObject::channel() const {
    // The properties that ask for the channel throw here before a connection is usable; after
    // this, null has the one meaning of a gateway.
    if (!record->isUsable()) toplevel().throwArgumentError(ErrorId::kConnectionNotConnected);
    return record->channel().get();
}

bool NetConnectionNatives::connect(NativeCall& call, NetConnectionObject* self, String* uri, Rest arguments) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (self->isInStatusEvent) top.throwArgumentError(ErrorId::kConnectInStatusHandler);
    SecurityContext& caller = askerOf(call);
    Unwound<std::string> text(uri ? uri->toUTF8() : "");
    Unwound<NetConnection::Options> options;
    const Atom proxyType = memberOf(top, self->atom(), "proxyType");
    if (proxyType.isString()) options->proxyType = proxyType.string()->toUTF8();
    // The arguments are written twice because AMF0 references number the objects that come before
    // them. Counting from 0, the first object among the arguments is number 1 behind one object
    // and 2 behind two.
    for (int objects = 1; objects <= 2; ++objects) {
        Unwound<AmfWriter> writer(top, 0);  // "connect" itself is always AMF0
        for (int i = 0; i < objects; ++i) writer->beginWithin(top.newObject());
        for (const Atom argument : arguments) writer->writeValue(argument);
        (objects == 1 ? options->arguments : options->argumentsBehindTwo) = std::move(writer->stream.bytes);
    }
    // A null address reads back as the text "null", while the record below gets a null pointer and
    // not that text.
    self->uri = uri ? uri : top.core().newString("null");
    const AccessStatus access =
        self->record->connect(uri ? text->c_str() : nullptr, &caller, std::move(*options));
    // Called for `kAllowed` too, and has to return then, as the next line reports the success.
    top.throwSecurityError(access, "NetConnection.connect", urlOf(caller), text->c_str());
    return access == AccessStatus::kAllowed;
}

void NetConnectionNatives::close(NativeCall&, NetConnectionObject* self) {
    self->record->close();
}

void NetConnectionNatives::call(NativeCall& call, NetConnectionObject* self, String* name,
                                ScriptObject* responder, Rest arguments) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(name, "name");
    Unwound<std::vector<uint8_t>> values;
    if (self->record->isRemoting()) {
        Unwound<AmfWriter> writer(top, self->objectEncoding, AmfWriter::Arrays::kStrictWherePossible);
        // The list is AMF0, whose references count it. Those of AMF3 begin with the first argument's objects.
        if (self->objectEncoding < DataFormat::kAmf3) writer->beginWithin(ArrayObject::make(top));
        writer->stream.writeMarker(Amf0Marker::kStrictArray);
        // A gateway gets one array, so the count stands before the values: three arguments give
        // the marker, 3, then the values. Other connections get the values bare.
        writer->stream.writeU32(uint32_t(arguments.size()));
        for (const Atom argument : arguments) writer->writeMessageValue(argument);
        *values = std::move(writer->stream.bytes);
    } else {
        *values = writeMessageValues(top, self->objectEncoding, arguments);
    }
    // Stands after the writing, so a connection that has become unusable while the arguments were
    // written is still noticed.
    if (!self->record->isUsable()) top.throwArgumentError(ErrorId::kConnectionNotConnected);
    self->record->call(*Unwound<std::string>(name->toUTF8()), makeResponder(top, responder), *values);
}

void NetConnectionNatives::addHeader(NativeCall& call, NetConnectionObject* self, String* name,
                                     bool mustUnderstand, Atom value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(name, "operation");
    Unwound<std::vector<uint8_t>> bytes;
    // Null and undefined are not written; the record gets no bytes for such a value.
    if (!value.isNullOrUndefined()) *bytes = writeMessageValues(top, self->objectEncoding, {&value, 1});
    self->record->addHeader(*Unwound<std::string>(name->toUTF8()), mustUnderstand, *bytes);
}

String* NetConnectionNatives::get_connectedProxyType(NativeCall& call, NetConnectionObject* self) {
    const RtmpChannel* const channel = self->channel();
    return call.core.newString(channel ? channel->connectedProxyType() : "none");
}

// Of a gateway; empty for a connection without an address.
static const char* webProtocolOf(const NetConnectionObject& self) {
    if (!self.record->isRemoting()) return "";
    // The case of the address does not matter. Whatever does not begin with "https:" is reported
    // as "http".
    return matchPrefixNoCase(self.uri->toUTF8().c_str(), "https:") ? "https" : "http";
}

bool NetConnectionNatives::get_usingTLS(NativeCall&, NetConnectionObject* self) {
    const RtmpChannel* const channel = self->channel();
    // The view makes this compare the text; comparing the two pointers would prove nothing.
    return channel ? channel->usingTls() : std::string_view(webProtocolOf(*self)) == "https";
}

String* NetConnectionNatives::get_protocol(NativeCall& call, NetConnectionObject* self) {
    const RtmpChannel* const channel = self->channel();
    return call.core.newString(channel ? channel->request().uri.scheme : webProtocolOf(*self));
}

// Peers have ids and nonces; the texts of other transports are empty.
static PeerFigures figuresOf(const NetConnectionObject& self) {
    // The cast gives null both for a gateway's null channel and for a channel of another kind, and
    // then all figures are empty.
    const auto* const peers = dynamic_cast<const PeerConnection*>(self.channel());
    return peers ? peers->figures() : PeerFigures();
}

String* NetConnectionNatives::get_nearID(NativeCall& call, NetConnectionObject* self) {
    const auto* const peers = dynamic_cast<const PeerConnection*>(self->channel());
    return call.core.newString(peers ? peers->nearId() : "");
}

String* NetConnectionNatives::get_farID(NativeCall& call, NetConnectionObject* self) {
    return call.core.newString(figuresOf(*self).farId);
}

String* NetConnectionNatives::get_nearNonce(NativeCall& call, NetConnectionObject* self) {
    return call.core.newString(figuresOf(*self).nearNonce);
}

String* NetConnectionNatives::get_farNonce(NativeCall& call, NetConnectionObject* self) {
    return call.core.newString(figuresOf(*self).farNonce);
}

// Does not go through `channel`, so it can be asked at any time without an error.
bool NetConnectionNatives::get_isConnected(NativeCall&, NetConnectionObject* self) {
    return self->record->isConnected();
}

String* NetConnectionNatives::get_uri(NativeCall&, NetConnectionObject* self) {
    return self->uri;
}

Atom NetConnectionNatives::get_client(NativeCall&, NetConnectionObject* self) {
    return self->client;
}

void NetConnectionNatives::set_client(NativeCall&, NetConnectionObject* self, Atom value) {
    self->setClient(value);
}

uint32_t NetConnectionNatives::get_objectEncoding(NativeCall&, NetConnectionObject* self) {
    return self->objectEncoding;
}

void NetConnectionNatives::set_objectEncoding(NativeCall& call, NetConnectionObject* self, uint32_t value) {
    // The two accepted values are the AMF versions the writers know. The check comes before the
    // change, so a refused value leaves the old one in force.
    if (value != 0 && value != 3)
        call.toplevel().throwArgumentError(ErrorId::kNotAcceptedValue, "objectEncoding");
    self->objectEncoding = value;
}

}  // namespace ork2
