// A class library of the second machine as C++ text: its KOB bytes, the declarations of its natives and their
// tables.
#pragma once

#include <map>

#include "odc/odc.h"

namespace odc {

struct LibrarySources {
    std::string symbol;                  // the name of its NativeLibrary
    std::string root;                    // the folder that includes begin in
    std::vector<std::string> files;      // from there
    std::vector<std::string> coreFiles;  // those of the core library; none when this is it
};

// By path: X.natives.h for each X.od3, natives.cpp for each folder that has such a file, and SYMBOL.cpp.
std::map<std::string, std::string> buildLibrary(const LibrarySources& sources);

// "1,2,3," in lines.
std::string byteList(const Bytes& bytes);

}  // namespace odc
