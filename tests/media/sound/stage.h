#pragma once

#include <utility>

#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "tests/media/sound/sounds.h"

// A movie in the real player, and what is heard of it.
class Stage {
  public:
    explicit Stage(const std::string& source, const std::vector<odc::File>& files = {}) {
        std::filesystem::create_directories(folder_);
        const odc::Movie movie = odc::buildMovie(source);
        write("test.zmv", movie.bytes);
        for (const auto* list : {&files, &movie.files}) {
            for (const odc::File& file : *list) write(file.name, file.bytes);
        }
        application.globals.traceSinkContext = &trace_;
        application.globals.traceSink = [](void* all, const char* text) {
            *static_cast<std::string*>(all) += text;
        };
        // The whole test once more through a graphics card, for which Mesa's renderer stands in.
        Configuration& config = application.globals.config;
        config.forceGpuBlend = config.overrideGpuValidation = std::getenv("ZINDO_TEST_CARD");
        host::heard();
        player = application.open((folder_ / "test.zmv").c_str());
    }
    ~Stage() { std::filesystem::remove_all(folder_); }

    Samples play(int ms) {
        host::step(ms);
        return host::heard();
    }

    // Since the last call, with blanks for the line ends.
    std::string trace() {
        std::ranges::replace(trace_, '\n', ' ');
        return std::exchange(trace_, "");
    }

  private:
    void write(const std::string& name, const Bytes& bytes) {
        std::ofstream(folder_ / name, std::ios::binary).write((const char*)bytes.data(), long(bytes.size()));
    }

    const std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("stage" + std::to_string(getpid()));
    std::string trace_;

  public:
    Application application;
    StandalonePlayer* player;
};

// As the items of a #tag line.
template <class T>
std::string hex(const std::vector<T>& values) {
    std::string text;
    for (std::byte byte : std::as_bytes(std::span(values))) {
        char digits[4];
        std::snprintf(digits, sizeof digits, " %02X", unsigned(byte));
        text += digits;
    }
    return text + " ";
}

// Defines and exports a raw sound; mono at 44100 Hz unless the format says otherwise.
template <class T = int16_t>
std::string rawSound(const std::string& name, const std::vector<T>& samples,
                     const std::string& format = "0E") {
    return "#tag 14 $" + name + " " + format + " FF FF FF 7F" + hex(samples) + "\n#tag 56 01 00 $" + name +
           " \"" + name + "\" 00\n";
}

// One side of what was heard, without the silence before and after.
inline Samples side(const Samples& stereo, int channel = 0) {
    Samples samples;
    for (size_t i = channel; i < stereo.size(); i += 2) {
        if (stereo[i] || !samples.empty()) samples.push_back(stereo[i]);
    }
    while (!samples.empty() && !samples.back()) samples.pop_back();
    return samples;
}
