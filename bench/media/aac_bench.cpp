/*
 * Repeats a short piece of sound until the stream is long enough, and gives the same bytes in turn
 * to AacDecoder and to a process of ffmpeg. The pieces are partly encoded on the spot and partly
 * stored streams. Each run starts with a new decoder, and the least time of each side goes into
 * the ratio.
 */
#include <ctime>

#include "bench/measure.h"
#include "tests/media/sound/aac/streams.h"

// Prints the processor time for ten minutes of each kind of AAC, here and in ffmpeg's decoder: the least of
// five runs.

namespace {

constexpr int kRuns = 5, kSeconds = 600;

double ourMilliseconds(const Bytes& stream) {
    // The stream is cut into frames before the clock starts; only decoding and the making of the
    // decoder are timed.
    const auto frames = adtsFrames(stream);
    const clock_t start = clock();
    Listener listener(stream);
    // Room for two channels of the longest frame, used again for each one.
    Floats output(2 * AacDecoder::kMostSamplesPerChannel);
    for (const auto frame : frames) {
        listener.decoder.beginFrame(frame);
        listener.decoder.decodeFrame(output);
    }
    return double(clock() - start) * 1000 / CLOCKS_PER_SEC;
}

// It times itself, without its start.
double theirMilliseconds(const Bytes& stream) {
    // ffmpeg writes its figures to standard error, hence the redirection. The decoded sound is
    // thrown away, and one thread keeps the comparison even.
    const Bytes log = filterThrough("ffmpeg -nostats -benchmark -threads 1 -f aac -i - -f null - 2>&1",
                                    std::as_bytes(std::span(stream)));
    const std::string text(log.begin(), log.end());
    // The number follows the six characters of "utime=" and is in seconds; stod stops at the unit
    // behind it.
    return 1000 * std::stod(text.substr(text.find("utime=") + 6));
}

void measure(const char* name, const Bytes& piece) {
    Listener listener(piece);
    const auto frames = adtsFrames(piece);
    // The first frame has to be decoded before the info is read, as the length of a frame and the
    // rate come from it. With 1024 samples at 44100 a second, a frame lasts about 23 milliseconds.
    listener.hear(frames[0]);
    const double seconds =
        double(frames.size()) * listener.info.samplesPerChannel / listener.info.samplingRate;
    Bytes stream;
    // Only whole pieces are added: one of 10 seconds goes in 60 times.
    for (double made = 0; made < kSeconds; made += seconds)
        stream.insert(stream.end(), piece.begin(), piece.end());
    double ours = 1e9, theirs = 1e9;
    for (int run = 0; run < kRuns; run++) {
        ours = std::min(ours, ourMilliseconds(stream));
        theirs = std::min(theirs, theirMilliseconds(stream));
    }
    printRatio(name + std::string(", ffmpeg"), ours, theirs, 2);
}

}  // namespace

int main() {
    const Samples sound = music(10 * 44100);
    measure("LC stereo, 128 kbit/s", encodeAac(sound, 44100, 2, "-b:a 128k"));
    measure("Main stereo, 128 kbit/s",
            encodeAac(sound, 44100, 2, "-b:a 128k -profile:a aac_main -aac_pred 1"));
    measure("HE stereo, 56 kbit/s", storedStream("he_stereo"));
    measure("HE v2, 32 kbit/s", storedStream("he_v2"));
}
