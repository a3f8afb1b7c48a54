/*
 * Compiles script source into a movie file in the temporary folder and gathers what the running
 * movie traces, so that a test can open the returned path, drive the player and compare the text.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/host/file.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

inline std::string makeMovie(const char* name, const std::string& source,
                             odc::Language language = odc::Language::kOd2) {
    const std::string path = host::folder(host::Folder::kTemporary) + "/" + name;
    const odc::Bytes bytes = odc::buildMovie(source, ".", language).bytes;
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return path;
}

// What scripts trace, each line with a blank behind it.
class Traces {
  public:
    explicit Traces(Application& application) {
        application.globals.traceSink = [](void* self, const char* line) {
            // The last character of a line gives way to the blank, so two lines of 4 are taken as
            // "4 4 ".
            static_cast<Traces*>(self)->lines_ += std::string(line, std::strlen(line) - 1) + " ";
        };
        // The sink gets back a bare pointer, so this object must stay in place while scripts
        // trace.
        application.globals.traceSinkContext = this;
    }
    std::string take() { return std::exchange(lines_, {}); }

  private:
    std::string lines_;
};
