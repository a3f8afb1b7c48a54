#!/usr/bin/env python3
"""Holds the second machine's AMF against amfkit's, on values made up from a seed.

    random_values.py SCRIPT_TEST FIRST COUNT    plays the seeds FIRST to FIRST + COUNT - 1
    random_values.py --print SEED               writes one movie

Each value is written, read back and written again. Objects have one member each, since the order of more is the
machine's own.
"""
import os
import random
import subprocess
import sys
import tempfile
import time

sys.path.append(os.path.join(os.path.dirname(os.path.abspath(__file__)), "../../support"))
from amfkit import Arr, Date, Obj, Writer, undefined  # noqa: E402

VALUES = 120

PRELUDE = """#movie 10
dynamic class Node {}
registerClassAlias("n", Node);
function hex(bytes:ByteArray):String {
  var text:String = "";
  for (var i:int = 0; i < bytes.length; i++) text += (256 + bytes[i]).toString(16).slice(1);
  return text;
}
function bytesOf(value:*, encoding:uint):ByteArray {
  var bytes:ByteArray = new ByteArray();
  bytes.objectEncoding = encoding;
  bytes.writeObject(value);
  bytes.position = 0;
  return bytes;
}
function of(...values):ByteArray {
  var bytes:ByteArray = new ByteArray();
  for each (var value in values) bytes.writeByte(value);
  return bytes;
}
function check(value:*, encoding:uint):void {
  var bytes:ByteArray = bytesOf(value, encoding), again:* = bytes.readObject();
  trace(hex(bytes), bytes.bytesAvailable, hex(bytesOf(again, encoding)) == hex(bytes));
}
var c:Array;
"""

PLAIN = [undefined, None, True, False, 0, -1, 127, 128, 16384, 2097152, 268435455, 268435456, -268435457, 0.5, -1e300,
         "", "a", "k", "n", "\u00e9\u4e2d", "\U0001F600", "x" * 70]
KEYS = ["a", "k", "long name", "\u00e9"]
KINDS = {list: "[]", Obj: "{}", Arr: "[]", Date: "new Date(%d)", bytes: "of(%s)"}


class Machine2Writer(Writer):
    """In the second machine dates have numbers."""

    def value(self, value):
        if isinstance(value, Date):
            number = self.number_of(value)
            if number is not None:
                return self.reference(b"\x08", number)
        return super().value(value)


def literal(value):
    if isinstance(value, str):
        return '"%s"' % value
    return {undefined: "undefined", None: "null"}.get(value) or repr(value).lower()


def make(rng, encoding):
    """A value, and the script that makes it."""
    objects, script = [], []
    for _ in range(rng.randint(1, 8)):
        kind = list if not objects else rng.choice([list, list, Obj, Obj, Arr, Date] + [bytes] * (encoding > 0))
        source = KINDS[kind]
        if kind is Date:
            value = Date(rng.randint(-10**12, 10**12))
            source %= value
        elif kind is bytes:
            value = bytes(rng.randrange(256) for _ in range(rng.randint(1, 70)))
            source %= ", ".join(map(str, value))
        else:
            value = kind()
            if kind is Obj and rng.random() < 0.4:
                value.alias, source = "n", "new Node()"
        objects.append(value)
        script.append(source)
    lines = ["c = [%s];" % ", ".join(script)]
    for index, value in enumerate(objects):
        if isinstance(value, (Date, bytes)):
            continue
        for place in range(rng.randint(0, 5) if isinstance(value, list) else 1):
            if rng.random() < 0.6:
                target = rng.randrange(len(objects))
                member, source = objects[target], "c[%d]" % target
            else:
                member = rng.choice(PLAIN)
                source = literal(member)
            if isinstance(value, list):
                value.append(member)
                lines.append("c[%d].push(%s);" % (index, source))
            else:
                key = rng.choice(KEYS)
                value[key] = member
                lines.append('c[%d]["%s"] = %s;' % (index, key, source))
    return objects[0], " ".join(lines)


def movie(seed):
    rng, lines = random.Random(seed), [PRELUDE]
    for _ in range(VALUES):
        encoding = rng.choice((0, 3))
        value, script = make(rng, encoding)
        data = Machine2Writer(encoding).value(value)
        lines.append("%s\ncheck(c[0], %d);\n//= %s 0 true\n" % (script, encoding, data.hex()))
    return "".join(lines)


def main():
    os.environ["TZ"] = "CET-1CEST,M3.5.0,M10.5.0/3"  # as in SCRIPT_TEST
    time.tzset()
    if sys.argv[1] == "--print":
        return print(movie(int(sys.argv[2])))
    for seed in range(int(sys.argv[2]), int(sys.argv[2]) + int(sys.argv[3])):
        with tempfile.TemporaryDirectory() as folder:
            path = folder + "/values.od3"
            with open(path, "w") as file:
                file.write(movie(seed))
            result = subprocess.run([sys.argv[1], path], check=False)
        if result.returncode:
            sys.exit("seed %d" % seed)


if __name__ == "__main__":
    main()
