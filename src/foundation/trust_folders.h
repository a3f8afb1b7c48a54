#pragma once

#include "foundation/platform_path.h"

class FileSystem;

// Text files of any name in these folders list the movies, and the folders of movies, that are trusted: one
// absolute path a line. PlayerGlobals reads them once.
PlatformPath userTrustFolder(FileSystem& files);
PlatformPath administratorTrustFolder(FileSystem& files);
