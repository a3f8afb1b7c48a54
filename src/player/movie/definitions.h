#pragma once

class MovieThread;
class TagReader;

// Reads a definition of the main timeline, or a tag that concerns the whole movie, when it has arrived.
// Control tags and unknown ones do nothing here.
void readDefinition(MovieThread& movie, int code, TagReader& body);
