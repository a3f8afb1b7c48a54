#pragma once

#include "net/streaming/net_stream.h"
#include "vm1/object/ork1_object.h"

// The records behind the first machine's connections and streams. Null: the value is none.
NetConnection* netConnectionOf(Ork1Atom value);
NetStream* netStreamOf(Ork1Atom value);

Ork1Object* findSystemObject(Ork1Machine& machine);  // it hears of what nobody else has heard

// To the object's "onStatus"; an error that nobody there hears goes to that of System.
void sendStatusEvent(Ork1Object& object, const NetStatus& status);
