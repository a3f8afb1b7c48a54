#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <type_traits>

#include "vm2/core/string.h"

// The machine's output of UTF-8 text: listings, reports and messages, to the console or into a buffer.

namespace ork2 {

class MethodInfo;
class Multiname;
class Namespace;
class OrkCore;
class ScriptObject;
class Traits;

// Where the console's text goes: the player's trace output, or a test's.
class OutputStream {
  public:
    virtual void write(std::string_view bytes) = 0;

  protected:
    ~OutputStream() = default;
};

class PrintWriter {
  public:
    // What `format` takes. The code in the template says which member is meant.
    union Argument {
        template <class T>
        requires std::is_integral_v<T> Argument(T value) : integer(int64_t(value)) {}
        Argument(double value) : number(value) {}
        Argument(Atom value) : integer(value.word()) {}
        Argument(const void* value) : pointer(value) {}

        int64_t integer;
        double number;
        const void* pointer;
    };

    explicit PrintWriter(OrkCore& core) : core_(core) {}

    PrintWriter& write(std::string_view bytes);
    PrintWriter& writeChar(char byte) { return write({&byte, 1}); }
    PrintWriter& writeText(Text units);
    PrintWriter& writeString(const String* text);  // up to its first zero unit; nothing for null
    PrintWriter& padToColumn(int target);          // blanks until the column is beyond it

    PrintWriter& writeInt(int64_t value);
    PrintWriter& writeDouble(double value);
    PrintWriter& writeOneDecimal(double value);  // cut, and two places wide before the point
    PrintWriter& writeHexByte(uint8_t value) { return writeHex(value, 2); }
    PrintWriter& writeHexWord(uint32_t value) { return writeHex(value, 8); }

    // Null is "*" for types and "null" for the others.
    PrintWriter& writeTraits(const Traits* traits);
    PrintWriter& writeTraitsName(const Traits* traits);  // "class uri.name" for the type of a class object
    PrintWriter& writeObject(MethodInfo* method);
    PrintWriter& writeScriptObject(const ScriptObject* object);
    PrintWriter& writeMultiname(const Multiname* name);
    PrintWriter& writeNamespace(const Namespace* ns);

    // %d int, %2 two digits, %A eight hexadecimal digits, %f double, %c character, %s zero-terminated bytes,
    // %S String*, %a Atom, %t Traits*, %m MethodInfo*, %o ScriptObject*, %n and %N the name and the
    // namespaces of a Multiname*. Any other code writes nothing and takes no argument.
    template <class... Arguments>
    PrintWriter& format(std::string_view pattern, Arguments... arguments) {
        return formatV(pattern, {Argument(arguments)...});
    }
    PrintWriter& formatV(std::string_view pattern, std::initializer_list<Argument> arguments);

    int column() const { return column_; }  // in bytes, with a tab stop at every eighth

  protected:
    ~PrintWriter() = default;
    virtual bool put(std::string_view bytes) = 0;  // false when they went nowhere

    OrkCore& core_;

  private:
    PrintWriter& writeHex(uint32_t value, int digits);
    void writeArgument(char code, Argument argument);

    int column_ = 0;
};

class ConsoleOutput final : public PrintWriter {
  public:
    using PrintWriter::PrintWriter;

    OutputStream* sink = nullptr;

  private:
    bool put(std::string_view bytes) override;
};

// Collects what is written in a collected block. For the stack only; a script error may jump over it.
class StringBuffer final : public PrintWriter {
  public:
    using PrintWriter::PrintWriter;

    std::string_view bytes() const { return {data_, length_}; }
    String* toString() const;

  private:
    bool put(std::string_view bytes) override;

    char* data_ = nullptr;
    uint32_t length_ = 0;
};

}  // namespace ork2
