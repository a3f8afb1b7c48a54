// Scripts decide how deep a tree is; no walk may run off the stack.
#include <gtest/gtest.h>

#include "tests/vm2/support/test_machine.h"

namespace ork2 {
namespace {

TEST(XmlLimits, DepthEndsInAnError) {
    // The text nests 12000 elements, as joining 12001 empty items gives 12000 tags. With 256 KiB
    // that leaves about 21 bytes for each level, so a walk that calls itself for each one must
    // meet the limit.
    constexpr uintptr_t kLittleStack = 256 * 1024;
    TestMachine machine;
    // The limit is an address below the current frame, as the stack grows downwards. Parsing
    // happens outside the try, so it has to cope with the same depth without an error.
    machine.core().stackLimit = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - kLittleStack;
    EXPECT_EQ(machine.run(R"(
        var text:String = new Array(12001).join("<a>") + new Array(12001).join("</a>");
        var deep:XML = XML(text), twin:XML = XML(text), ids:Array = [];
        XML.prettyPrinting = false;
        for each (var walk:Function in [
            function() { deep.toXMLString(); }, function() { deep.copy(); }, function() { deep..b; },
            function() { deep == twin; }, function() { deep.normalize(); }, function() { deep.removeNamespace("u"); }]) {
            try { walk(); } catch (e:Error) { ids.push(e.errorID); }
        }
        trace(ids);
    )"),
              "1023,1023,1023,1023,1023,1023\n");
}

}  // namespace
}  // namespace ork2
