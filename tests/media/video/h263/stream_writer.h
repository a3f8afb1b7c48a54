/*
 * Builds H.263 test pictures bit by bit: the constructor writes the picture header, chained calls
 * append macroblocks, vectors and coefficients to one shared bit buffer, and bytes() packs it.
 * Variable-length codes are looked up by symbol in tables read from codes.txt. Calls must follow
 * stream order, and the picture type given at the start decides how macroblock() writes.
 */
#pragma once

#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "tests/media/h264/bit_writer.h"

// Writes pictures by hand. Its codes come from codes.txt, not from the codec.
class StreamWriter {
  public:
    using Rows = std::map<int, std::vector<std::string>>;  // by symbol: the code and the other columns

    static const Rows& table(const std::string& name) {
        // The file is read once, on first use. A line with a colon opens a table, and the lines
        // below fill it, symbol first; an unknown name makes at() throw.
        static const auto tables = [] {
            std::map<std::string, Rows> all;
            std::ifstream file(VIDEO_TESTS "/h263/codes.txt");
            std::string line, current;
            while (std::getline(file, line)) {
                if (line[0] == '#') continue;
                if (const size_t colon = line.find(':'); colon != line.npos) {
                    current = line.substr(0, colon);
                    continue;
                }
                std::istringstream words(line);
                int symbol;
                words >> symbol;
                for (std::string word; words >> word;) all[current][symbol].push_back(word);
            }
            return all;
        }();
        return tables.at(name);
    }

    enum Type { kIntra, kInter, kDisposable };

    StreamWriter() = default;
    StreamWriter(Type type, int width, int height, int quantiser = 10, int version = 1,
                 bool deblocking = false)
        : type_(type) {
        u(17, 1).u(5, version).u(8, 0).u(3, 0).u(8, width).u(8, height);
        u(2, type).u(1, deblocking).u(5, quantiser).u(1, 0);
    }

    StreamWriter& u(unsigned count, int value) {
        bits_.u(count, uint32_t(value));
        return *this;
    }
    StreamWriter& code(const std::string& name, int symbol) {
        for (const char bit : table(name).at(symbol)[0]) u(1, bit == '1');
        return *this;
    }
    // The start of a coded macroblock; `pattern` has a bit for each block, the first one highest.
    StreamWriter& macroblock(int type, int pattern) {
        if (type_ == kIntra) {
            code("mcbpcI", 4 * (type - 3) + pattern % 4);
        } else {
            u(1, 0).code("mcbpcP", 4 * type + pattern % 4);
        }
        // cbpy carries the upper four bits, inverted for inter types. Pattern 33 leaves 33 % 4 = 1
        // for mcbpc and 33 / 4 = 8 here, sent as 8 when intra and as 15 - 8 = 7 otherwise.
        return code("cbpy", type >= 3 ? pattern / 4 : 15 - pattern / 4);
    }
    StreamWriter& flat(const std::vector<int>& means) {
        macroblock(3, 0);
        for (const int mean : means) u(8, mean);
        return *this;
    }
    StreamWriter& flat(int mean) { return flat(std::vector(6, mean)); }
    // Minus one has all bits set, so this writes `count` ones, where macroblock() starts with a 0
    // in inter pictures.
    StreamWriter& skipped(int count = 1) { return u(unsigned(count), -1); }
    StreamWriter& difference(int x, int y) { return code("mvd", x).code("mvd", y); }
    StreamWriter& longEscape(bool last, int run, int level) {
        return code("tcoef", 102).u(1, 1).u(1, last).u(6, run).u(11, level);
    }

    std::vector<uint8_t> bytes() const {
        // Padding a copy leaves the stream open for more calls; the size rounds up, so 17 bits
        // give 3 bytes.
        std::vector<uint8_t> all = BitWriter(bits_).u(7, 0).end();
        all.resize((bits_.size() + 7) / 8);
        return all;
    }

  private:
    BitWriter bits_;
    Type type_ = kIntra;
};
