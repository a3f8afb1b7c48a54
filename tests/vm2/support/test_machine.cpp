/*
 * Runs compiled scripts without a player and hands back what they trace. The native trace()
 * appends to the core's `traced`, and load() empties that string as it answers, so each load
 * reports only its own lines. Source text takes the same path once odc has compiled it. Files
 * loaded one after another share one DomainEnv until newToplevel() replaces it; the pools parsed
 * by the constructor stay.
 */
#include "tests/vm2/support/test_machine.h"

#include "odc/odc.h"
#include "tests/vm2/support/test_functions.natives.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/scripts.h"
#include "vm2/kob/parser.h"

namespace ork2 {

extern const NativeLibrary kTestLibrary;

// The fields of a core are roots.
class TestMachine::Core final : public OrkCore, OutputStream {
  public:
    // Console output arrives in write() and ends in the machine's `console`, which is declared
    // before core_ and so outlives it.
    Core(GC* gc, std::string* consoleText) : OrkCore(gc), consoleText_(*consoleText) { console.sink = this; }

    std::string traced;
    ConstantPool* testPool = nullptr;
    DomainEnv* domainEnv = nullptr;

  private:
    // Ends every script, whatever it catches.
    void interrupt(MethodEnv*) override {
        attention |= kInterruptDue;
        Exception* exception = Exception::make(*this, getErrorMessage(ErrorId::kScriptTerminated)->atom());
        exception->uncatchable = true;
        throwException(exception);
    }
    void write(std::string_view bytes) override { consoleText_ += bytes; }

    std::string& consoleText_;
};

// newToplevel() comes last because it reads builtinDomain and testPool.
TestMachine::TestMachine(CompilerSwitches compiler) : core_(new Core(&gc_, &console)) {
    core_->compiler = compiler;
    core_->initBuiltinPool();
    core_->testPool = parseLibrary(*core_, nullptr, core_->builtinDomain, kTestLibrary);
    newToplevel();
}

// Defaulted here because unique_ptr needs the complete Core; core_ goes before gc_, which it uses.
TestMachine::~TestMachine() = default;

void TestMachine::newToplevel() {
    auto* libraries = gcNew<DomainEnv>(&gc_, 0, core_->builtinDomain, nullptr);
    startToplevel(*core_, *libraries);
    prepareScripts(*core_->testPool, *libraries, nullptr);
    // Loaded files get a fresh child domain, with the libraries as its parent.
    core_->domainEnv = gcNew<DomainEnv>(&gc_, 0, gcNew<Domain>(&gc_, 0, core_->builtinDomain), libraries);
}

OrkCore& TestMachine::core() const {
    return *core_;
}

DomainEnv& TestMachine::domainEnv() const {
    return *core_->domainEnv;
}

Toplevel& TestMachine::toplevel() const {
    return *domainEnv().toplevel();
}

std::string TestMachine::run(std::string_view source) {
    std::string traced;
    for (const odc::Bytes& kob : odc::buildBytecode(source).files) traced += load(kob);
    return traced;
}

std::string TestMachine::load(std::span<const uint8_t> kob) {
    const Exception* const error = tryScript(*core_, Catch::kReport, [&] {
        ScriptEnv* const entry =
            prepareScripts(*parseKobFile(toplevel(), domainEnv().domain, kob), domainEnv(), nullptr);
        entry->coerceEnter(entry->initGlobal()->atom());
    });
    if (error) {
        String* text = core_->formatAtom(error->atom);
        // Turning the error into a string can itself throw; then the text from formatAtom() stays.
        tryScript(*core_, Catch::kSwallow, [&] { text = core_->string(error->atom); });
        core_->traced += "uncaught " + text->toUTF8() + '\n';
    }
    return std::exchange(core_->traced, {});
}

void TestFunctionsNatives::trace(NativeCall& call, ScriptObject*, Rest values) {
    StringBuilder line(call.gc());
    // Only the first value has no space before it: trace(1, 2) gives "1 2", and no values give an
    // empty line.
    for (const Atom& value : values)
        line.append(&value == values.data() ? "" : " ").append(call.core.string(value));
    static_cast<TestMachine::Core&>(call.core).traced += line.append(u'\n').finish()->toUTF8();
}

void TestFunctionsNatives::collectGarbage(NativeCall& call, ScriptObject*) {
    call.gc()->collect();
}

void TestFunctionsNatives::setVersion10(NativeCall& call, ScriptObject*, bool on) {
    call.core.contentIsVersion10 = on;
}

}  // namespace ork2
