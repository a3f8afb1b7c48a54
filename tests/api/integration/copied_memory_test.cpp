#include "tests/api/integration/od3_movies.h"

namespace {

using CopiedMemory = Od3Movies;

// Any bits may be those of a NaN. Interpreted code has room for one NaN only, so such functions never run in
// it.
TEST_F(CopiedMemory, FunctionsThatCopyMemoryByItsNumbersKeepAllBitsFromTheirFirstCallOn) {
    EXPECT_EQ(playOd3(R"(
        var memory:ByteArray = new ByteArray();
        memory.length = 1024;
        ApplicationDomain.currentDomain.domainMemory = memory;
        memory.endian = "littleEndian";
        function fill(...words):void { memory.position = 0; for each (var word:uint in words) memory.writeUnsignedInt(word); }
        function show(count:int):void {
          var words:Array = [];
          memory.position = 64;
          while (count--) words.push(memory.readUnsignedInt().toString(16));
          trace(words);
        }
        function copy(from:int, to:int, count:int):void { for (; count--; from += 8, to += 8) %sf64(%lf64(from), to); }
        function copyBySmall(from:int, to:int, count:int):void {
          for (; count--; from += 4, to += 4) { var kept:Number = %lf32(from); %sf32(kept, to); }
        }
        function copyOne(to:int):void { %sf64(%lf64(0), to); }
        fill(0xFFFFFFFF, 0xFFFFFFFF, 0x12345678, 0xFFF91234, 1, 0x7FF80000);
        copy(0, 64, 3);         show(6);
        copyOne(64);            show(2);
        copyBySmall(0, 64, 2);  show(2);
)"),
              "ffffffff,ffffffff,12345678,fff91234,1,7ff80000\nffffffff,ffffffff\nffffffff,ffffffff\n");
}

}  // namespace
