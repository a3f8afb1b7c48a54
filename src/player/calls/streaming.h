#pragma once

class Player;

// What the stage asks of connections and their streams; net/streaming/calls.cpp answers.
namespace streaming_calls {

void service(Player& player);    // pictures, sound and events that are due; scripts run
void sendCalls(Player& player);  // those of this frame to servers that are asked by HTTP
void collected(Player& player);  // the collector has told what scripts reach while none runs
void reset(Player& player);      // all of them end without a word

}  // namespace streaming_calls
