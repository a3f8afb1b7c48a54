#!/usr/bin/env python3
"""AMF and files of stored objects, written apart from the player so that the two can be held against each other.

    amfkit.py show FILE.sol               the file's first word, then each member with its state
    amfkit.py hex 0|3 EXPRESSION          AMF0 or AMF3 bytes of a Python value: hex 3 "[1, 'a', {'k': None}]"
    amfkit.py sol NAME EXPRESSION > FILE  a stored object
    amfkit.py bad KIND > FILE             one named "x" with hostile content, see HOSTILE
"""
import struct
import sys
import time


class Undefined:
    def __repr__(self):
        return "undefined"


undefined = Undefined()


class Obj(dict):
    """An object of a class that is known under an alias."""
    alias = ""


class Arr(dict):
    """An array with named members; n is its length in AMF0."""
    n = 0


class Date(float):
    """Milliseconds since 1970."""

    def zone(self):
        """Minutes from local time to UTC."""
        return -time.localtime(self / 1000).tm_gmtoff // 60


def u29(value):
    value &= 0x1FFFFFFF
    last_bits = 8 if value >> 21 else 7
    result = [value & (1 << last_bits) - 1]
    value >>= last_bits
    while value or (last_bits == 8 and len(result) < 4):
        result.insert(0, value & 0x7F | 0x80)
        value >>= 7
    return bytes(result)


class Writer:
    """The first machine's AMF0 and, for plain values, AMF3. Dates have no number here."""

    def __init__(self, encoding, objects=()):
        self.encoding = encoding
        self.objects, self.strings, self.classes = list(objects), [], []

    def number_of(self, value):
        """That of a value which was written before; a new one gets the next."""
        for number, known in enumerate(self.objects):
            if known is value:
                return number
        self.objects.append(value)

    def reference(self, marker, number):
        return struct.pack(">BH", 7, number) if self.encoding == 0 else marker + u29(number * 2)

    def text(self, text):
        data = text.encode()
        if self.encoding == 0:
            return struct.pack(">H", len(data)) + data
        if not data:
            return b"\1"
        if text in self.strings:
            return u29(self.strings.index(text) * 2)
        self.strings.append(text)
        return u29(len(data) * 2 + 1) + data

    def members(self, value):
        return b"".join(self.text(key) + self.value(each) for key, each in value.items())

    def value(self, value):
        for index, constant in enumerate((undefined, None, False, True)):
            if value is constant:
                return [(b"\6", b"\5", b"\1\0", b"\1\1"), (b"\0", b"\1", b"\2", b"\3")][self.encoding > 0][index]
        if isinstance(value, Date):
            return struct.pack(">Bdh", 11, value, value.zone()) if self.encoding == 0 else b"\x08\1" + struct.pack(">d", value)
        if isinstance(value, int) and self.encoding and -1 << 28 <= value < 1 << 28:
            return b"\4" + u29(value)
        if isinstance(value, (int, float)):
            return struct.pack(">Bd", 5 if self.encoding else 0, value)
        if isinstance(value, str):
            return self.string(value)
        return self.object0(value) if self.encoding == 0 else self.object3(value)

    def string(self, value):
        if self.encoding:
            return b"\6" + self.text(value)
        data = value.encode()
        return b"\2" + self.text(value) if len(data) < 65536 else struct.pack(">BI", 12, len(data)) + data

    def object0(self, value):
        number = self.number_of(value)
        if number is not None:
            return self.reference(b"", number)
        if isinstance(value, (list, Arr)):
            length = len(value) if isinstance(value, list) else value.n
            members = {str(index): each for index, each in enumerate(value)} if isinstance(value, list) else value
            return struct.pack(">BI", 8, length) + self.members(members) + b"\0\0\x09"
        alias = getattr(value, "alias", "")
        return (b"\x10" + self.text(alias) if alias else b"\3") + self.members(value) + b"\0\0\x09"

    def object3(self, value):
        is_array = isinstance(value, (list, Arr))
        marker = b"\x0c" if isinstance(value, bytes) else b"\x09" if is_array else b"\x0a"
        number = self.number_of(value)
        if number is not None:
            return self.reference(marker, number)
        if isinstance(value, bytes):
            return marker + u29(len(value) * 2 + 1) + value
        if isinstance(value, list):
            return marker + u29(len(value) * 2 + 1) + b"\1" + b"".join(map(self.value, value))
        if is_array:
            return marker + b"\1" + self.members(value) + b"\1"
        alias = getattr(value, "alias", "")
        if alias in self.classes:
            return marker + u29(self.classes.index(alias) * 4 + 1) + self.members(value) + b"\1"
        self.classes.append(alias)
        return marker + b"\x0b" + self.text(alias) + self.members(value) + b"\1"


class Reader:
    """AMF0 as the first machine writes it."""

    def __init__(self, data, objects=()):
        self.data, self.position, self.objects = data, 0, list(objects)

    def take(self, form):
        value, = struct.unpack_from(">" + form, self.data, self.position)
        self.position += struct.calcsize(">" + form)
        return value

    def text(self, form="H"):
        length = self.take(form)
        self.position += length
        return self.data[self.position - length:self.position].decode("utf8", "replace")

    def value(self):
        marker = self.take("B")
        if marker in (0, 1):
            return self.take("d") if marker == 0 else self.take("B") > 0
        if marker in (2, 4):
            return self.text()
        if marker in (12, 15):
            return self.text("I")
        if marker == 7:
            return self.objects[self.take("H")]
        if marker == 11:
            value = Date(self.take("d"))
            self.position += 2
            return value
        if marker in (3, 8, 10, 16):
            return self.object(marker)
        return None if marker == 5 else undefined

    def object(self, marker):
        value = Arr() if marker in (8, 10) else Obj()
        self.objects.append(value)
        if marker == 16:
            value.alias = self.text()
        if marker in (8, 10):
            value.n = self.take("I")
        if marker == 10:
            value.update((str(index), self.value()) for index in range(value.n))
            return value
        while True:
            key = self.text()
            if self.data[self.position] == 9:
                self.position += 1
                return value
            value[key] = self.value()


def stored(name, members):
    body = b"TCSO\0\4" + bytes(4) + struct.pack(">H", len(name)) + name.encode() + bytes(4) + members
    return b"\0\xbf" + struct.pack(">I", len(body)) + body


def stored_members(data):
    writer = Writer(0, [data])
    return b"".join(writer.text(key) + writer.value(value) + b"\0" for key, value in data.items())


HOSTILE = {
    "deep": b"\0\1a" + b"\3\0\1a" * 200000 + b"\5",
    "array": b"\0\1a\x08\x7f\xff\xff\xff\0\0\x09\0",
    "strict": b"\0\1a\x0a\xff\xff\xff\xff",
    "length": b"\0\1a\x0c\x7f\xff\xff\xf0zz",
    "index": b"\0\1a\7\xff\xff\0\0\1b\5\0",
    "proto": b"\0\1a\3\0\x09__proto__\7\0\1\0\0\x09\0",
    "cut": b"\0\1a\0\x3f\xf0",
}


def show(path):
    with open(path, "rb") as file:
        data = file.read()
    reader = Reader(data[:6 + struct.unpack_from(">I", data, 2)[0]], [{}])
    reader.position = 16
    name = reader.text()
    print(name, reader.take("I"))
    while reader.position < len(reader.data):
        key = reader.text()
        print(key, repr(reader.value()), reader.take("B"))


if __name__ == "__main__":
    command, *arguments = sys.argv[1:]
    if command == "show":
        show(arguments[0])
    elif command == "hex":
        print(Writer(int(arguments[0])).value(eval(arguments[1])).hex(" "))
    elif command == "sol":
        sys.stdout.buffer.write(stored(arguments[0], stored_members(eval(arguments[1]))))
    elif command == "bad":
        sys.stdout.buffer.write(stored("x", HOSTILE[arguments[0]]))
