#!/usr/bin/env python3
"""Holds compiled code against interpreted code, on programs made up from a seed.

    jit_generate.py OD3_TEST FIRST COUNT    runs the seeds FIRST to FIRST + COUNT - 1 in every way
    jit_generate.py --print SEED            writes one program

Each function of a program traces one line that begins with its name, so the first line that differs names it.
"""
import random
import subprocess
import sys
import tempfile

FUNCTIONS = 100
WAYS = ["--interpreted", "--compiled", "--compiled-plainly"]

PRELUDE = """
interface Meter { function measure(x:int, scale:Number = 0.5):Number; function get reading():*; }
class Box implements Meter {
  public var i:int = 3; public var u:uint; public var n:Number = 0.25; public var a:*; public var o:Object;
  public var s:String = "7"; public var b:Boolean; public var next:Box;
  public static var total:int;
  public function Box(start:int = 3) { i = start; }
  public function measure(x:int, scale:Number = 0.5):Number { return i++ * scale + x; }
  public function get reading():* { return i; }
  public function get g():uint { return u + 1; }
  public function set g(value:uint):void { u = value >>> 1; }
  public function mix(a:uint, b:Number, c:* = 2.5, d:Boolean = true, ...more):* { return d ? a + b : more.length - c; }
}
class Crate extends Box {
  public function Crate(start:int = 5) { super(start); }
  override public function measure(x:int, scale:Number = 0.5):Number { return super.measure(x) - scale; }
}
class Counter {
  public var box:Box;
  public function Counter(box:Box) { this.box = box; }
  public function valueOf():* { return ++box.i; }
}
var notes:Array;
function note(x:*):* { notes.push(x === 0 && 1 / x < 0 ? "-0" : (typeof x).charAt(0) + x); return x; }
function risky(x:*):* { if ((x & 3) == 1) throw x; return x; }
function scale(x:int, by:Number = 1.5, b:Box = null):uint { return x * by + (b ? b.i : 0); }
function run(name:String, f:Function, p:*, q:*):void {
  notes = [];
  try { note(f(p, q)); } catch (e:*) { note(e); }
  trace(name, notes.join(" "));
}
"""

INTS = ["0", "1", "-1", "2", "3", "5", "7", "31", "32", "255", "-128", "65521", "16807", "268435455", "268435456",
        "-268435457", "2147483647", "-2147483648"]
NUMBERS = INTS + ["-0", "0.5", "-1.5", "2147483648", "4294967295", "4294967296", "562949953421311", "562949953421312",
                  "9007199254740991", "9007199254740992", "1e21", "-1e300", "NaN", "Infinity", "-Infinity"]
OTHERS = ['""', '"07"', '"x"', "null", "undefined", "true", "false"]

LOCALS = {"i0": "int", "i1": "int", "i2": "int", "u0": "uint", "u1": "uint", "n0": "Number", "n1": "Number",
          "n2": "Number", "n3": "Number", "b0": "Boolean"}
LOOSE_LOCALS = {"a0": "*", "a1": "*", "a2": "*", "o0": "Object", "s0": "String"}
FIELDS = ["box.i", "box.u", "box.n", "box.b", "box.g", "Box.total", "any.i", "any.n", "any.g"]
LOOSE_FIELDS = ["box.a", "box.o", "box.s", "table.x", "table.y", "any.a"]
OBJECTS = """
  var box:Box = new %s(2); var any:* = box; var meter:Meter = box; var counter:* = new Counter(box);
  var table:Object = {x: 1}; var list:Array = [1, 2.5, "3", box.b]; var boxes:Vector.<Box> = new <Box>[box, null];
  var ints:Vector.<int> = new <int>[1, -2, 3, 4]; var uints:Vector.<uint> = new <uint>[4294967295, 2, 3, 0];
  var reals:Vector.<Number> = new <Number>[0.5, -0, NaN, 4]; var things:* = %s;
"""


class Function:
    def __init__(self, rng):
        self.rng = rng
        self.loops = 0
        self.names = 0
        self.texts_left = 0  # operands that may be long texts: a loop must not double one
        self.calls = rng.random() < 0.7  # without calls, values stay in registers
        self.handlers = rng.random() < 0.3

    def pick(self, choices):
        return self.rng.choice(list(choices))

    def fresh(self, stem):
        self.names += 1
        return f"{stem}{self.names}"

    def index(self, depth):
        return self.rng.choices([self.pick("0123"), f"({self.expression(depth)}) & 3", "(i0 & 1) * 2 + (u0 & 1)",
                                 "(n0 & 3) / 1", "small", self.expression(depth)], [5, 8, 4, 3, 4, 0.3])[0]

    def element(self, depth):
        return f"{self.pick(['ints', 'uints', 'reals'])}[{self.index(depth)}]"

    def loose_place(self, depth):
        return self.pick([*LOOSE_LOCALS, *LOOSE_LOCALS, *LOOSE_FIELDS, f"list[{self.index(depth)}]",
                          f"things[{self.index(depth)}]"])

    def place(self, depth):
        roll = self.rng.random()
        return self.pick(LOCALS) if roll < 0.7 else self.pick(FIELDS) if roll < 0.85 else self.element(depth)

    def leaf(self):
        roll = self.rng.random()
        if roll < 0.25 and self.texts_left:
            self.texts_left -= 1
            return self.pick(LOOSE_LOCALS) if roll < 0.2 else self.pick(LOOSE_FIELDS)
        if roll < 0.65:
            return self.pick(LOCALS)
        if roll < 0.7:
            return self.pick(FIELDS + ["counter", "small"])
        return f"({self.pick(INTS if roll < 0.87 else NUMBERS if roll < 0.97 else OTHERS)})"

    def expression(self, depth):
        if depth <= 0 or self.rng.random() < 0.15:
            return self.leaf()

        def e():
            return self.expression(depth - 1)

        forms = [
            (12, lambda: f"({e()} {self.pick('++--**/%%')} {e()})"),
            (5, lambda: f"({e()} {self.pick(['&', '|', '^', '<<', '>>', '>>>'])} {e()})"),
            (3, lambda: self.condition(depth)),
            (2, lambda: f"({self.pick('-~!+')} {e()})"),
            (2, lambda: f"{self.pick(['int', 'uint', 'Number', 'Boolean'])}({e()})"),
            (1, lambda: f"({self.condition(depth)} ? {e()} : {e()})"),
            (1, lambda: f"({e()} {self.pick(['&&', '||'])} {e()})"),
            (1, lambda: self.pick(["%s++", "++%s", "%s--"]) % self.pick([*LOCALS, "a1"][:-2] + ["a1", "box.i"])),
            (1, lambda: f"({self.pick(LOCALS)} = {e()})"),
            (2, lambda: self.element(depth - 1)),
            (0.5, lambda: f"(+{self.pick(['list', 'things'])}[{self.index(depth - 1)}])"),
            (0.5, lambda: self.pick(["list.length", "ints.length", "(s0 || '').length", "(boxes[i0 & 1] == null)"])),
            (1.5, lambda: f"'a\\u20acz'.charCodeAt({self.pick(['i1', 'i1 & 3'])})"),
            (1, lambda: f"Math.{self.pick(['abs', 'sqrt', 'floor', 'ceil', 'round', 'sin'])}({e()})"),
            (0.5, lambda: f"Math.{self.pick(['min', 'max'])}({e()}, {e()})"),
            (1, lambda: f"%{self.pick(['li8', 'li16', 'li32', 'lf32', 'lf64'])}({self.address(depth - 1)})"),
            (1, lambda: f"%{self.pick(['sxi1', 'sxi8', 'sxi16', 'negate_i', 'increment_i', 'decrement_i'])}({e()})"),
            (0.5, lambda: f"%{self.pick(['add_i', 'subtract_i', 'multiply_i'])}({e()}, {e()})"),
        ]
        if self.calls:
            forms += [
                (1, lambda: f"{self.pick(['box', 'meter', 'any'])}.measure({e()}{self.pick(['', ', ' + e()])})"),
                (1, lambda: f"{self.pick(['box', 'any'])}.mix({', '.join(e() for _ in range(self.rng.randint(2, 6)))})"),
                (0.5, lambda: self.pick(["meter.reading", "new Crate().i", f"new Box({e()}).i"])),
                (0.5, lambda: f"({e()} {self.pick(['is', 'as'])} {self.pick(['int', 'uint', 'Number', 'String'])})"),
                (1, lambda: f"note({e()})"),
                (1, lambda: self.pick([f"scale({e()})", f"scale({e()}, {e()}, {self.pick(['any', 'box', 'null'])})"])),
                (1.5 if self.handlers else 0.05, lambda: f"risky({e()})"),
            ]
        return self.rng.choices([form for _, form in forms], [weight for weight, _ in forms])[0]()

    def condition(self, depth):
        sign = self.pick(["<", "<=", ">", ">=", "==", "!=", "===", "!=="])
        return f"({self.expression(depth - 1)} {sign} {self.expression(depth - 1)})"

    def address(self, depth):
        return self.rng.choices([f"({self.expression(depth)}) & 15", self.pick(["1016", "1020", "1023", "i0"])], [30, 1])[0]

    def block(self, depth):
        return "{ " + " ".join(self.statement(depth - 1) for _ in range(self.rng.randint(1, 4))) + " }"

    def loop(self, depth):
        counter, turns = self.fresh("k"), self.rng.randint(1, 4)
        self.loops += 1
        body = self.block(depth)
        self.loops -= 1
        top, test = self.fresh("top"), self.fresh("test")
        return self.pick([
            f"for (var {counter}:{self.pick(['int', 'uint', 'Number', '*'])} = 0; {counter} < {turns}; {counter}++) {body}",
            f"var {counter}:int = {turns}; do {body} while (--{counter});",
            f"for {self.pick(['', 'each'])} (var {counter}:* in [4, 5]) {{ a2 = {counter}; {body} }}",
            # As other compilers write a loop: the test stands at its end.
            f"var {counter}:int = 0; %jump(; {test}); %label(; {top}); do {body} while (false); "
            f"%inclocal_i(; {counter}); %target(; {test}); %iflt({counter}, {turns}; {top});",
        ])

    def statement(self, depth):
        self.texts_left = 1
        size = self.rng.randint(1, 4)

        def e():
            return self.expression(size)

        def harmless():
            self.texts_left = 9
            return e()

        forms = [
            (8, lambda: f"{self.place(1)} {self.pick(['=', '=', '+=', '-=', '*=', '%=', '/=', '^=', '>>>='])} {harmless()};"),
            (4, lambda: f"{self.loose_place(0)} = {e()};"),
            (1, lambda: f"{self.pick(['a0', 'a1'])} {self.pick(['-=', '*=', '%='])} {harmless()};"),
            (0.3, lambda: f"%{self.pick(['si8', 'si16', 'si32'])}({harmless()}, {self.address(1)});"),
            # No NaN: only compiled code keeps its bits.
            (0.2, lambda: f"%{self.pick(['sf32', 'sf64'])}(Number({harmless()}) || 0.1, {self.address(1)});"),
            (0.3, lambda: self.pick(["%inclocal(; n0);", "%declocal(; n1);", "%declocal_i(; i1);", "small = i2 & 3;"])),
            (0.3, lambda: f"box = {self.pick(['any', 'boxes[0]', 'box.next || box', '(box.next = new Crate(i0))'])};"),
        ]
        if self.loops:
            forms.append((1, lambda: f"if {self.condition(2)} {self.pick(['break', 'continue'])};"))
        if depth > 0:
            forms += [
                (2, lambda: f"if ({harmless()}) {self.block(depth)}"),
                (2, lambda: f"if {self.condition(3)} {self.block(depth)} else {self.block(depth)}"),
                (3, lambda: self.loop(depth)),
                (0.5, lambda: f"switch ({e()} & 3) {{ case 0: {self.block(depth)} case 2: {self.block(depth)} break; "
                              f"default: {self.block(depth)} }}"),
            ]
        if depth > 0 and self.handlers:
            forms += [
                (3, lambda: f"try {self.block(depth)} catch (e:{self.pick(['*', '*', 'int', 'Error'])}) "
                            f"{{ note(e); {self.block(depth)} }}"),
                (0.5, lambda: f"try {self.block(depth)} finally {{ {self.pick(LOCALS)} = {e()}; }}"),
            ]
        return self.rng.choices([form for _, form in forms], [weight for weight, _ in forms])[0]()

    def text(self, name):
        variables = {**LOCALS, **LOOSE_LOCALS}
        lines = [f"function {name}(p:{self.pick(['*', 'int', 'Number'])}, q:{self.pick(['*', 'uint'])} = 1):*  {{"]
        lines += [f"  var {v}:{t} = {self.pick(NUMBERS + INTS + ['p', 'q'] * 6 + OTHERS)};" for v, t in variables.items()]
        lines.append("  var small:* = 1;" + OBJECTS % (self.pick(["Box", "Crate"]), self.pick(["list", "reals", "ints", "table"])))
        lines += ["  " + self.statement(3) for _ in range(self.rng.randint(2, 7))]
        shown = [*variables, *FIELDS[:4], *LOOSE_FIELDS[:5], "ints", "uints", "reals", "list[0]", "list[2]"]
        lines.append("  " + " ".join(f"note({v});" for v in shown))
        lines.append(f"  return {self.expression(2)};\n}}")
        lines += [f'run("{name}", {name}, {self.pick(NUMBERS + OTHERS)}, {self.pick(NUMBERS)});' for _ in range(2)]
        return "\n".join(lines)


def program(seed):
    rng = random.Random(seed)
    return PRELUDE + "\n".join(Function(rng).text(f"f{n}") for n in range(FUNCTIONS)) + "\n"


def agrees(runner, seed):
    with tempfile.NamedTemporaryFile("w", suffix=".od3") as file:
        file.write(program(seed))
        file.flush()
        run = subprocess.run([runner, "-p", *WAYS, file.name], capture_output=True, text=True, errors="replace")
    lines, count = run.stdout.splitlines(), 2 * FUNCTIONS
    if run.returncode or len(lines) != count * len(WAYS):
        print(f"seed {seed}: exit code {run.returncode}, {len(lines)} lines\n{run.stdout[-600:]}{run.stderr[:2000]}", flush=True)
        return False
    for number, line in enumerate(lines):
        if line != lines[number % count]:
            print(f"seed {seed}\n{WAYS[0]} {lines[number % count]}\n{WAYS[number // count]} {line}", flush=True)
            return False
    return True


if __name__ == "__main__":
    if sys.argv[1] == "--print":
        print(program(int(sys.argv[2])))
    else:
        first, count = int(sys.argv[2]), int(sys.argv[3])
        sys.exit(0 if all([agrees(sys.argv[1], seed) for seed in range(first, first + count)]) else 1)
