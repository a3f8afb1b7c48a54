#pragma once

#include "net/streaming/net_stream.h"
#include "vm1/builtins/native_call.h"
#include "vm1/object/ork1_object.h"

// The records behind the first machine's connections and streams. Null: the value is none.
NetConnection* netConnectionOf(Ork1Atom value);
NetStream* netStreamOf(Ork1Atom value);
Ork1Object* objectOf(NetStream& stream);  // the script's

// --- handlers.cpp: what a script's object hears of its connection or stream

Ork1Object* findSystemObject(Ork1Machine& machine);  // it hears of what nobody else has heard
// To the object's "onStatus"; an error that nobody there hears goes to that of System.
void sendStatusEvent(Ork1Object& object, const NetStatus& status, Ork1Object* stream = nullptr);
void sendServerStatus(Ork1Object& object, std::span<const uint8_t> values);  // the second of them
// Nothing: it has no such method.
std::optional<std::vector<uint8_t>> callMethodFromOutside(Ork1Object& object, const ClientCall& call);
NetConnection::Taken takeRemotingCall(Ork1Object& client, const NetConnection::RemotingCall& call);

// For the second argument. Null: it is no object, or one that is closed to the caller, and nobody waits.
CallResponder* makeResponder(Ork1NativeCall& call);

// Those of a call from the argument `first` on, as AMF0.
std::vector<uint8_t> writeArguments(Ork1NativeCall& call, uint32_t first);
std::vector<uint8_t> writeArgumentsAsArray(Ork1NativeCall& call, uint32_t first);
// In a message with other objects before them.
std::vector<uint8_t> writeArgumentsBehind(int objects, Ork1NativeCall& call, uint32_t first);
