#pragma once

class Movie;
class TagReader;

// Reads a definition of the main timeline, or a tag that concerns the whole movie, when it has arrived.
// Control tags and unknown ones do nothing here.
void readDefinition(Movie& movie, int code, TagReader& body);
