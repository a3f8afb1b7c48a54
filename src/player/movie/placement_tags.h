#pragma once

class TagReader;
class TimelineThread;

// Tags 4, 26, 70 and 5, 28: objects come, change and go.
void placeObject1(TimelineThread& timeline, TagReader& body);
void placeObject2(TimelineThread& timeline, TagReader& body);
void placeObject3(TimelineThread& timeline, TagReader& body);
void removeObject1(TimelineThread& timeline, TagReader& body);
void removeObject2(TimelineThread& timeline, TagReader& body);
