#include <cstdio>
#include <cstdlib>

#include "tests/media/h264/stream_reader.h"

// h264_sum STREAM [threading mode] [threads] [frames]: the MD5 sum of all frames, and of each with "frames".
int main(int count, char** words) {
    if (count < 2) return 1;
    StreamOptions options;
    if (count > 2) options.threading = H264Decoder::Threading(atoi(words[2]));
    if (count > 3) options.threadCount = atoi(words[3]);
    StreamResult result = decodeStream(readFile(words[1]), options);
    if (count > 4) {
        for (const std::string& frame : result.frameSums) puts(frame.c_str());
    }
    printf("%s %u frames, %u damaged\n", result.md5.c_str(), result.frames, result.damaged);
}
