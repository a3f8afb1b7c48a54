#pragma once

class TagReader;
class Timeline;

// Runs a tag of the frame that a timeline enters. `silent`: on the way to another frame, only what that frame
// builds on. Definitions and unknown tags do nothing here.
void runControlTag(Timeline& timeline, int code, TagReader& body, bool silent);
