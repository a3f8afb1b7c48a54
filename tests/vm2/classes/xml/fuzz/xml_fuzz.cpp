// Any text is parsed, copied and written. The first byte chooses the settings.
#include <algorithm>
#include <cstdlib>

#include "memory/script_thread.h"
#include "tests/vm2/support/test_machine.h"
#include "vm2/classes/xml/xml.h"
#include "vm2/classes/xml/xml_letters.h"
#include "vm2/classes/xml/xml_text.h"
#include "vm2/exec/exception.h"

namespace {

using namespace ork2;

// The parser checks no names, and the writer never takes a default namespace back: such trees may read back
// otherwise. So may an instruction called "xml", which the parser knows from a declaration by a tab behind
// it.
bool survivesWriting(const E4XNode& node) {
    if (const String* const name = node.localName();
        name && (!isXMLName(name->view()) || name->view() == u"xml"))
        return false;
    const E4XElement* const element = node.asElement();
    if (!element) return true;
    if (std::ranges::any_of(element->namespaces.view(), [](Atom ns) { return ns.ns()->uri()->empty(); }))
        return false;
    for (const NodeList* nodes : {&element->attributes(), &element->children()}) {
        for (const E4XNode* below : *nodes)
            if (!survivesWriting(*below)) return false;
    }
    return true;
}

String* written(const Toplevel& toplevel, const E4XNode& node) {
    StringBuilder text(toplevel.core().gc);
    writeXml(toplevel, node, &text);
    return text.finish();
}

void readAndWrite(const Toplevel& toplevel, uint8_t bits, std::string_view utf8) {
    OrkCore& core = toplevel.core();
    XMLSettings& settings = XMLClass::of(toplevel).settings;
    settings = {bool(bits & 1), bool(bits & 2), bool(bits & 4), bool(bits & 8), bits >> 4};
    const bool keepsAll = (bits & 15) == 0;
    E4XElement* wrapper = nullptr;
    if (tryScript(core, Catch::kSwallow, [&] { wrapper = parseXml(toplevel, core.newString(utf8)); })) return;
    for (E4XNode* node : wrapper->children()) {
        node->parent = nullptr;
        if (!node->equals(toplevel, *node->deepCopy(toplevel))) std::abort();
        String* const text = written(toplevel, *node);
        if (!keepsAll || !node->asElement() || !survivesWriting(*node)) continue;
        if (!written(toplevel, *parseXml(toplevel, text)->children()[0])->equals(text)) std::abort();
    }
}

TestMachine* machine;

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size > 0)
        readAndWrite(machine->toplevel(), data[0], {reinterpret_cast<const char*>(data) + 1, size - 1});
    return 0;
}

// The whole fuzzer runs on the script thread.
extern "C" int __real_main(int argc, char** argv);
extern "C" int __wrap_main(int argc, char** argv) {
    int status = 0;
    runOnScriptThread([&] {
        TestMachine own;
        machine = &own;
        status = __real_main(argc, argv);
    });
    return status;
}
