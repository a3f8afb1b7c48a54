#pragma once

class Player;

// What the stage asks of shader jobs; api/shader/shader_job.cpp answers.
namespace shader_calls {

void service(Player& player);  // hands over what has been made; scripts run
void reset(Player& player);    // all of them end without a word

}  // namespace shader_calls
