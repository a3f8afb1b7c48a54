#!/usr/bin/env python3
"""Holds compiled code against interpreted code, on programs made up from a seed.

    jit_generate.py OD3_TEST FIRST COUNT    runs the seeds FIRST to FIRST + COUNT - 1 in every way
    jit_generate.py --print SEED            writes one program

Each function of a program traces one line that begins with its name, so the first line that differs names it.
"""
import random
import re
import subprocess
import sys
import tempfile

FUNCTIONS = 100
METHODS = 12
WAYS = ["--interpreted", "--compiled", "--warming", "--compiled-plainly"]

PRELUDE = """
interface Meter { function measure(x:int, scale:Number = 0.5):Number; function get reading():*; }
class Box implements Meter {
  public var i:int = 3; public var u:uint; public var n:Number = 0.25; public var a:*; public var o:Object;
  public var s:String = "7"; public var b:Boolean; public var next:Box;
  public static var total:int;
  public const FIXED:int = 9;
  public function Box(start:int = 3) { i = start; }
  public function measure(x:int, scale:Number = 0.5):Number { return i++ * scale + x; }
  public function get reading():* { return i; }
  public function get g():uint { return u + 1; }
  public function set g(value:uint):void { u = value >>> 1; }
  public function get danger():* { if (i & 1) throw i; return i; }
  public function set danger(value:int):void { if (value & 1) throw value; i = value; }
  public function mix(a:uint, b:Number, c:* = 2.5, d:Boolean = true, ...more):* { return d ? a + b : more.length - c; }
}
class Crate extends Box {
  public function Crate(start:int = 5) { super(start); }
  override public function measure(x:int, scale:Number = 0.5):Number { return super.measure(x) - scale; }
}
class Gauge implements Meter {
  private var last:Number = 0;
  public function reset():void { last = 0; }
  public function get reading():* { return last; }
  public function measure(x:int, scale:Number = 2):Number { last = x * scale; return last; }
}
class Odd {  // has what a Box has, but in other places, types and ways
  public var n:int = 2; public var g:* = 3; public var a:*; public var i:Number = 1.5;
  public function measure(x:Number, scale:int = 3):* { return x * scale + i; }
  public var mix:Function = function(...all):* { return all.length + all[0]; };
  public function get danger():* { return i; }
  public function set danger(value:*):void { i = value; }
}
class Counter {  // its conversion may call what it is an argument of
  public var box:Box; private var asked:int;
  public function Counter(box:Box) { this.box = box; }
  public function valueOf():* {
    var again:* = [scale, half, blend, smooth][++asked % 4];
    if (asked % 3) again(asked, 0.5, null);
    return ++box.i;
  }
}
class Spot {
  public var x:*; public var y:Number;
  public function Spot(x:*, y:Number) { this.x = x; if (y > 1) this.y = y; }
  public function sum():* { return x + y; }
}
function adder(n) { return function(x) { return x + n; }; }
function counting(from:Number, by) { var n:*, turns:int; if (by) n = from; return function(x) { n += by; return ++turns * x - n; }; }
function chain(f, g) { return function(x) { return g(f(x)); }; }
function twice(f, x) { return f(f(x)); }
function Made(x:*) { this.x = x; this.y = 0.5; }
Made.prototype = {m: scale, z: 7};
var notes:Array;
function note(x:*):* { notes.push(x === 0 && 1 / x < 0 ? "-0" : (typeof x).charAt(0) + x); return x; }
function risky(x:*):* { if ((x & 3) == 1) throw x; return x; }
function scale(x:int, by:Number = 1.5, b:Box = null):uint { return x * by + (b ? b.i : 0); }
function pick(i:*, ...more):* { return more.length - more[i] + more[more.length - 1]; }
function blend(a, b, t) { return a + (b - a) * t; }
function clamp(x, low, high) { return x < low ? low : x > high ? high : x % 5; }
function smooth(t) { t = clamp(t, 0, 2); return t * (3 - 2 * t) + (t & 1); }
function joined(a, b) { return a + b; }
function isSmall(c:String):Boolean { return c >= "a" && c <= "z"; }
function isDigit(c) { return "0" <= c && c < ":"; }
function onward(f, ...rest) { return f.apply(null, rest); }
function tally(a, ...rest) { for each (var x in rest) { for each (var y in rest) if (x === y) break; a = joined(a, x); } return a; }
function passing(f, x) { return joined.apply(f, arguments) + arguments.length; }
function own(x, y) { return (this is Box ? this.i : typeof this) + x; }
function bound(f, to) { return function() { return f.apply(to, arguments); }; }
function fold(list, f, from) { for (var i = 0; i < 4; i++) from = f(from, list[i], i); return from; }
function plain(i) { return {i: i, n: 0.5, g: "3", a: i, measure: scale, mix: pick, danger: 1}; }  // has a Box's names
function Pair(x, y) { this.x = x; this.y = y; if (x === 3) return {x: 4, y: y}; }
class Seen {
  public var v:* = 1; public var near:Seen; private var turns:int;
  public function get w():* { return ++turns; }
  public function set w(x:*):void { v = x; }
  public function get far():* { return near.v; }
  public function m(x:*):* { return v + x; }
  public function add(x:int):int { return x + turns; }
}
class Last extends Seen {
  override public function get w():* { return "w" + super.w; }
  override public function m(x:*):* { return super.m(x) + "."; }
}
function Root() {}
Root.prototype = {v: 5, w: "r", far: null, add: half, m: function(x) { return this.v + x; }};
function Leaf(x) { if (x) this.v = x; }
Leaf.prototype = new Root();
function half(x) { return x / 2; }
function vOf(o) { return o.v; }
function change(o, x) { o.v = x; return o.v; }
function met(i) {
  switch (i % 7) {
    case 0: return new Seen();
    case 1: return new Last();
    case 2: return {v: i, w: 2, m: half, add: vOf};
    case 3: return new Root();
    case 4: var seen:Seen = new Last(); seen.near = new Seen(); return seen;
    default: return new Leaf(i & 1);
  }
}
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
FIELDS = ["box.i", "box.u", "box.n", "box.b", "box.g", "Box.total", "any.i", "any.n", "any.g", "boxes[0].i", "boxes[0].n",
          "boxes[0].g"]
LOOSE_FIELDS = ["box.a", "box.o", "box.s", "table.x", "table.y", "any.a", "boxes[0].a", "thing.x", "thing.y", "thing.z"]
OBJECTS = """
  var box:Box = new %s(2); var any:* = box; var meter:Meter = %s; var counter:* = new Counter(box);
  var table:Object = {x: 1}; var list:Array = [1, 2.5, "3", box.b]; var boxes:Vector.<Box> = new <Box>[box, null];
  var texts:Vector.<String> = new <String>["7", null, "b", "-1"]; var mixed:Vector.<*> = new <*>[1, "2", null, box];
  var bomb:* = {valueOf: function():* { throw "bomb" + notes.length; }, toString: function():* { throw "text"; }};
  var grid:Vector.<Vector.<int>> = new <Vector.<int>>[new <int>[5, 6, 7], new Vector.<int>(4), null]; var loose_grid:* = grid;
  var numbers:* = [1, 2, 3, 4]; var rows:Array = [numbers, [0.5, -0, NaN], [], "text"]; var letters:* = "a\u20acz";
  var ints:Vector.<int> = new <int>[1, -2, 3, 4]; var uints:Vector.<uint> = new <uint>[4294967295, 2, 3, 0];
  var thing:* = {x: 2, y: 1.5}; var calls:* = note; var handlers:Array = [note, scale, box.measure, any.measure];
  var reals:Vector.<Number> = new <Number>[0.5, -0, NaN, 4]; var things:* = %s; var kit:Kit = new %s(); var loose:* = kit;
"""
ROWS = ["[4, 5]", "mixed.concat()", "boxes.concat()", "(i1 & 1 ? reals : uints).concat()",
        "(n0 > 1 ? [n1, i1] : uints).concat()"]
FAILURES = ["box.next.i", "box.next.measure(%s)", "any.missing", "any.missing(%s)", "(box.reading = %s)", "a0(%s)",
            "new a1(%s)", "Box(%s)", "(%s as Box).i", "(box = %s)", "(boxes[0] = %s)", "boxes[%s].n", "(bomb + %s)",
            "(%s * bomb)", "int(bomb)", "(%s < bomb)", "(bomb == %s)", "(i1 = bomb)", "(n1 = %s + bomb)", "'x'[bomb]",
            "(%s in null)", "(%s is a0)", "null[%s]", "(ints[%s] = bomb)", "(list[bomb] = %s)", "kit.m0(%s, bomb, bomb)",
            "kit.m1()", "(kit.FIXED = %s)", "a0.x.y", "new <int>[%s, bomb].length",
            "(new Vector.<int>(2, true).length = %s)", "undefined.x", "(s0 = bomb)"]

# What a parameter of each type may be left to.
DEFAULTS = {"int": INTS, "uint": ["0", "7", "2147483648", "4294967295"], "Number": NUMBERS, "Boolean": ["true", "false"],
            "String": ["null", '"7"', '""'], "*": NUMBERS + OTHERS, "Object": ["null", "1.5", '"x"'], "Box": ["null"]}


class Kit:
    """Methods with signatures of every kind, and a class that overrides half of them."""

    def __init__(self, rng):
        self.signatures = {}  # how many arguments each method needs, and the types that it takes
        members, overriding = [], []
        for name in [f"m{number}" for number in range(METHODS)]:
            types = rng.choices(list(DEFAULTS), k=rng.randint(0, 6))
            required, takes_more = rng.randint(0, len(types)), rng.random() < 0.3
            self.signatures[name] = required, types + ["*"] * 3 * takes_more
            names = [f"p{i}" for i in range(len(types))]
            parameters = [f"{p}:{t}" + f" = {rng.choice(DEFAULTS[t])}" * (i >= required)
                          for i, (p, t) in enumerate(zip(names, types))] + ["...more"] * takes_more
            returned = rng.choice([*DEFAULTS, "void"])
            signature = f"public function {name}({', '.join(parameters)}):{returned}"

            terms = [f"({p} ? {p}.i : 3)" if t == "Box" else p for p, t in zip(names, types)]
            terms += ["i", "more.length"][:1 + takes_more]
            rng.shuffle(terms)
            result = terms[0] + "".join(f" {rng.choice('++-*%&')} {term}" for term in terms[1:])
            result = {"void": "", "Box": " this"}.get(returned, " " + result)
            members.append(f"  {signature} {{ {rng.choice(['', 'i++; ', 'n = -n; '])}return{result}; }}")
            if rng.random() < 0.5:
                call = f"{'return ' * (returned != 'void')}super.{name}({', '.join(names)})"
                overriding.append(f"  {rng.choice(['', 'final '])}override {signature} {{ u++; {call}; }}")
        self.text = "\n".join(["class Kit extends Box {", *members, "}",
                               "class FullKit extends Kit {", *overriding, "}\n"])


class Function:
    def __init__(self, rng, kit):
        self.rng = rng
        self.kit = kit
        self.loops = 0
        self.names = 0
        self.texts_left = 0  # operands that may be long texts: a loop must not double one
        self.calls = rng.random() < 0.7  # without calls, values stay in registers
        self.handlers = rng.random() < 0.3
        self.closures = rng.random() < 0.2  # the variables are an object's then, not registers
        self.in_closure = False
        self.is_method = rng.random() < 0.25
        self.takes_more = rng.random() < 0.25
        self.fields = FIELDS + ["i", "u", "n", "b", "g", "super.g"] * self.is_method
        self.counters = ["p", "q"]  # and of all loops so far

    def pick(self, choices):
        return self.rng.choice(list(choices))

    def fresh(self, stem):
        self.names += 1
        return f"{stem}{self.names}"

    def index(self, depth):
        return self.rng.choices([self.pick("0123"), f"({self.expression(depth)}) & 3", "(i0 & 1) * 2 + (u0 & 1)",
                                 "(n0 & 3) / 1", "small", self.expression(depth), self.remainder()],
                                [5, 8, 4, 3, 4, 0.3, 1])[0]

    def remainder(self):
        """Mostly within a Vector, sometimes below 0 or a NaN."""
        whole = self.pick(["i0 & 7", "u0", "i0 + i1 + 4", "small + 3", "(i2 & 15) * 3 + 1"])
        return f"({whole}) % {self.pick(['3', '4', '(i1 & 3)', '(i1 & 1 | 2)', '(u1 & 1 | 2)', 'small'])}"


    def element(self, depth):
        if self.rng.random() < 0.1:
            outer = self.pick(["0", "1", "i0 & 1", "u0 % 3", "(i0 + 2) % (i1 & 1 | 2)", "n0 & 1"])
            return f"{self.pick(['grid', 'grid', 'loose_grid'])}[{outer}][{self.index(0)}]"
        return f"{self.pick(['ints', 'uints', 'reals'])}[{self.index(depth)}]"

    def loose_place(self, depth):
        return self.pick([*LOOSE_LOCALS, *LOOSE_LOCALS, *LOOSE_FIELDS, f"list[{self.index(depth)}]",
                          f"things[{self.index(depth)}]", f"numbers[{self.index(depth)}]", f"rows[i0 & 1][{self.index(0)}]", f"texts[{self.index(0)}]", f"mixed[{self.index(0)}]"])

    def place(self, depth):
        roll = self.rng.random()
        return self.pick(LOCALS) if roll < 0.7 else self.pick(self.fields) if roll < 0.85 else self.element(depth)

    def leaf(self):
        roll = self.rng.random()
        if roll < 0.25 and self.texts_left:
            self.texts_left -= 1
            return self.pick(LOOSE_LOCALS) if roll < 0.2 else self.pick(LOOSE_FIELDS)
        if roll < 0.65:
            return self.pick(LOCALS)
        if roll < 0.7:
            return self.pick(self.fields + ["counter", "small"] + self.counters[-4:])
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
            (1.5, lambda: f"(+{self.pick(['list', 'things', 'numbers', 'rows[i0 & 3]', self.more()])}[{self.index(depth - 1)}])"),
            (0.5, lambda: f"({self.pick(['letters', 'String(letters)'])}.charAt({self.index(0)}) "
                          f"{self.pick(['==', '!=', '<', '>='])} {self.pick(['a0', 's0', chr(34) + 'a' + chr(34)])})"),
            (0.5, lambda: f"letters.charCodeAt({self.index(0)})"),
            (0.5, lambda: self.pick(["numbers.length", f"{self.more()}.length", "(+numbers.pop())", "list.length", "ints.length", "(s0 || '').length", "(boxes[i0 & 1] == null)"])),
            (1.5, lambda: f"'a\\u20acz'.charCodeAt({self.pick(['i1', 'i1 & 3'])})"),
            (1, lambda: f"Math.{self.pick(['abs', 'sqrt', 'floor', 'ceil', 'round', 'sin'])}({e()})"),
            (1, lambda: f"Math.{self.pick(['min', 'max'])}({', '.join(e() for _ in range(self.rng.randint(1, 4)))})"),
            (0.5, lambda: f"({e()} / {self.pick(['2', '-4', '0.5', '1024'])})"),
            (1, lambda: f"%{self.pick(['li8', 'li16', 'li32', 'lf32', 'lf64'])}({self.address(depth - 1)})"),
            (1, lambda: f"%{self.pick(['sxi1', 'sxi8', 'sxi16', 'negate_i', 'increment_i', 'decrement_i'])}({e()})"),
            (0.5, lambda: f"%{self.pick(['add_i', 'subtract_i', 'multiply_i'])}({e()}, {e()})"),
            (0.2, lambda: "arguments.length" if not self.in_closure and not self.takes_more else "int(r)"),
            (0.3, lambda: f"(typeof {e()} == '{self.pick(['number', 'string', 'object'])}')"),
            (0.3, lambda: f"({self.pick(['s0', 'i0', e()])} in {self.pick(['table', 'list', 'box'])})"),
            (0.3, lambda: f"({self.pick(['any', 'boxes[1]', 'kit', e()])} {self.pick(['is', 'instanceof'])} "
                          f"{self.pick(['Box', 'Crate', 'Kit'])})"),
            (0.3, lambda: f"({self.pick(['s0', 'texts[i0 & 3]'])} {self.pick(['<', '>=', '==', '!='])} "
                          f"{self.pick(['s0', 'texts[1]', chr(34) + '7' + chr(34), e()])})"),
            (0.5, lambda: f"{self.pick(['isSmall', 'isDigit'])}({self.pick(['s0', 'texts[i0 & 3]', 'letters.charAt(i1 & 3)', 'a0'])})"),
        ]
        if not self.closures and not self.in_closure:
            # What it leaves in the registers is for its next turn only.
            forms += [(0.3, lambda: "[i0 = 0, +%hasnext2(; a2, i0), i0 = 0, a2 = null][1]")]
        if self.calls:
            forms += [
                (1, lambda: f"{self.pick(['box', 'meter', 'any'])}.measure({e()}{self.pick(['', ', ' + e()])})"),
                (1, lambda: f"{self.pick(['box', 'any'])}.mix({', '.join(e() for _ in range(self.rng.randint(2, 6)))})"),
                (0.5, lambda: self.pick(["meter.reading", "new Crate().i", f"new Box({e()}).i"])),
                (0.5, lambda: f"({e()} {self.pick(['is', 'as'])} {self.pick(['int', 'uint', 'Number', 'String'])})"),
                (1, lambda: f"note({e()})"),
                (0.5, lambda: f"(thing.m ? thing.m({e()}) : thing.z)"),
                (1, lambda: f"{self.pick(['calls', 'handlers[i0 & 3]', 'handlers[1]', 'handlers[2]', 'any.measure'])}({e()})"),
                (2, lambda: self.pick([f"blend({e()}, {e()}, {e()})", f"clamp({e()}, {e()}, {e()})", f"smooth({e()})",
                                       f"joined({e()}, {e()})", f"passing(pick, {e()})"])),
                (1, lambda: f"{self.pick(['joined', 'blend', 'pick', 'calls', 'handlers[i0 & 3]'])}.apply(null, [{e()}, {e()}])"),
                (1, lambda: f"{self.pick(['joined', 'blend', 'pick', 'calls', 'handlers[i0 & 3]'])}.call({self.pick(['null', 'box'])}, {e()}, {e()})"),
                (0.5, lambda: f"onward({self.pick(['joined', 'blend', 'scale', 'pick'])}, {e()}, {e()})"),
                (1, lambda: self.pick(["own.call(%s, %s)", "own.apply(%s, [%s])"])
                            % (self.pick(["null", "box", "a0", "any", "thing"]), e())),
                (0.5, lambda: f"bound({self.pick(['own', 'joined', 'pick', 'scale', 'calls'])}, {self.pick(['null', 'box', 'a0'])})"
                              f"({', '.join(e() for _ in range(self.rng.randint(1, 3)))})"),
                (0.5, lambda: f"fold({self.pick(['numbers', 'list', 'ints'])}, "
                              f"{self.pick(['joined', 'blend', 'function(a, x) { return x; }', 'function(a, x, i) { return a + x * i; }'])}, {e()})"),
                (0.5, lambda: f"tally({', '.join(e() for _ in range(self.rng.randint(1, 4)))})"),
                (0.5, lambda: f"new Pair({e()}, {e()}).{self.pick('xy')}"),
                (0.5, lambda: f"pick({', '.join(e() for _ in range(self.rng.randint(1, 5)))})"),
                (1, lambda: self.pick([f"scale({e()})", f"scale({e()}, {e()}, {self.pick(['any', 'box', 'null'])})"])),
                (1.5 if self.handlers else 0.05, lambda: f"risky({e()})"),
                (0.5 if self.handlers else 0.05, lambda: self.pick(["box", "any", "kit"]) + ".danger"),
                (3, lambda: self.kit_call(e)),
                (1 if self.handlers else 0.02, lambda: self.pick(FAILURES).replace("%s", e())),
            ]
            if self.closures and not self.in_closure:
                forms += [(3, lambda: self.pick(["g0(%s)", "g1(%s)", "g0.call(box, %s)", "g1.apply(null, [%s])"]) % e()),
                          (0.1, lambda: self.pick(["g0()", "(g1 = g0)(1)"])),
                          (0.2, lambda: f"[{', '.join(self.leaf() for _ in range(20))}, g0({e()})][i0 & 31]")]
        return self.rng.choices([form for _, form in forms], [weight for weight, _ in forms])[0]()

    def more(self):
        """The function's rest array, if it has one."""
        return "r" if self.takes_more and not self.in_closure else "numbers"

    def kit_call(self, e):
        name = self.pick(self.kit.signatures)
        required, types = self.kit.signatures[name]
        arguments = [self.pick(["box", "kit", "any", "null"]) if t == "Box" else e()
                     for t in types[:self.rng.randint(required, len(types))]]
        return f"{self.pick(['kit', 'kit', 'loose'])}.{name}({', '.join(arguments)})"

    def condition(self, depth):
        sign = self.pick(["<", "<=", ">", ">=", "==", "!=", "===", "!=="])
        return f"({self.expression(depth - 1)} {sign} {self.expression(depth - 1)})"

    def address(self, depth):
        return self.rng.choices([f"({self.expression(depth)}) & 15", self.pick(["1016", "1020", "1023", "i0"])], [30, 1])[0]

    def block(self, depth):
        return "{ " + " ".join(self.statement(depth - 1) for _ in range(self.rng.randint(1, 4))) + " }"

    def loop(self, depth):
        counter, turns = self.fresh("k"), self.rng.randint(1, 4)
        self.counters.append(counter)
        self.loops += 1
        body = self.block(depth)
        self.loops -= 1
        top, test = self.fresh("top"), self.fresh("test")
        return self.pick([
            f"for (var {counter}:{self.pick(['int', 'uint', 'Number', '*'])} = 0; {counter} < {turns}; {counter}++) {body}",
            f"var {counter}:int = {turns}; do {body} while (--{counter});",
            self.sum(counter),
            self.drift(counter),
            self.writing(counter),
            self.making(counter),
            self.enclosing(counter),
            self.meeting(counter),
            self.sending(counter),
            f"for {self.pick(['', 'each'])} (var {counter}:* in {self.pick([*ROWS, 'r' if self.more() == 'r' else '{x: 6}'])}) "
            f"{{ a2 = {counter}; {body} }}",
            # As other compilers write a loop: the test stands at its end.
            f"var {counter}:int = 0; %jump(; {test}); %label(; {top}); do {body} while (false); "
            f"%inclocal_i(; {counter}); %target(; {test}); %iflt({counter}, {turns}; {top});",
        ][:10 if self.closures else 11])

    def drift(self, counter):
        """A loop over untyped variables that hold only numbers, at least for a while."""
        w, step = self.fresh("w"), self.pick(["1", "1", "2", "0.5", "64", "300"])
        term = self.pick([w, counter, f"{counter} * {w}", f"{counter} % 3", f"{w} / 3", "n0", "i0", "table.x", "table.x * 0.25",
                          "numbers[1]", f"numbers[{counter} & 3] * 0.5", f"rows[1][{counter} & 1] * {w}", f"{self.pick(NUMBERS)}"])
        steps = [f"{w} {self.pick(['+=', '-=', '*=', '='])} {term};", f"{w} = {w} {self.pick('+-*/%')} {term};",
                 f"table.x {self.pick(['+=', '-=', '='])} {w} * 0.5;", f"any.a = {term}; any.a += 0.25; box.a -= {w};",
                 f"a1 = table.x; table.x += 0.5; note(a1);", "list[3] = table.x; table.x -= 0.25; numbers[1] = list[3];",
                 f"numbers[{counter} & 3] = {w};", f"numbers[numbers.length] = {w}; numbers.length &= 7;", f"{self.pick(LOCALS)} = {w};", f"if ({w} > 99) {w} = {counter};",
                 "for each (a2 in table) table.x *= 0.5; note(a2);", f"table = {{x: +{w}, y: table.x}}; note(table.y);",
                 f"note(numbers.push({w})); a2 = numbers.pop(); note(a2);", f"rows[1].push({w}); note(rows[1].pop());",
                 f"a2 = list; a2.push({self.pick([w, 'box', 'a1'])}); note(a2.length); a2.pop();",
                 f"note(things.length); if ({counter} == {self.pick('123')}) things = {self.pick(['list', 'letters', 'numbers', 'table'])};",
                 f"note(letters.charAt({counter}) + letters.charCodeAt({w})); if ({counter} == {self.pick('245')}) letters = {self.pick(['7', 'String(n0)'])};"]
        change = f"if ({counter} == {self.pick('1234')}) {w} = {self.pick(OTHERS + NUMBERS + ['table'])};"
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(1, 4)) + [change] * (self.rng.random() < 0.2))
        return (f"var {w}:* = {self.pick(['0', '0.5', 'n1', 'i1', '-0'])}; "
                f"for (var {counter}:* = {self.pick(['0', '0', '1', '-3'])}; {counter} < {self.pick(['3', '6', '(numbers.length & 7)'])}; "
                f"{counter} += {step}) {{ {body} }} note({w});")

    def writing(self, counter):
        """A loop that builds texts while others know them too, at least for a while."""
        t, w = self.fresh("t"), self.fresh("t")
        if self.rng.random() < 0.5:
            t, w = w, t
        piece = self.pick(["letters.charAt(1)", "'ab'", counter, "n0", f"{w}.charAt({counter})", "a1", f"{t}.length",
                           f"({counter} & 1 ? {t} : {w}).charAt(1)", f"({counter} & 1 ? 'u' : {w})", "null"])
        steps = [f"{t} += {piece};", f"{t} += {piece};", f"{t} = {t} + {piece} + '-' + {counter};", f"{w} = {t};", f"{t} = {w};",
                 f"a2 = {t}; {t} += 'w'; note(a2);", f"list[2] = {t}; {t} += 'v'; note(list[2]);", f"{t} = {t} + ({t} = 'z');",
                 f"{t} += {w} + ({piece} + '-' + ({t} + {counter}));", f"{t} += '<' + {piece} + '>' + note({counter}) + ({t} = 'k');",
                 f"box.s += {counter} + ':' + {t}; {t} += box.s; box.s = '';", f"{w} = '(' + ({w} + {t}) + ')';",
                 f"{w} = {t} + {t};", f"{t} = 'p' + {t};", f"note({t} += 'x');", f"{w} = {t} += 'y';", f"{t} = {t}.substring(1) + 'e';",
                 f"{t} = ({counter} & 1 ? {t} : {w}) + 'q';", f"{w} = {counter} & 1 ? {t} : 'r'; {t} += 's'; note({w});",
                 f"a2 = {{}}; a2[{t}] = {counter}; {t} += ''; note(a2[{t}]);", f"{t} += joined({t}, '+'); note({w});",
                 f"try {{ {t} = {t} + {self.pick(['bomb', 'note(3)', 'risky(i0)'])}; }} catch (e:*) {{ note({t}); }}" if self.handlers else ""]
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(2, 5)))
        kinds = self.rng.choices(["String", "*"], k=2)
        return (f"var {t}:{kinds[0]} = ''; var {w}:{kinds[1]} = {self.pick(['letters', '12345678901234567', 'n0', chr(34) * 2])}; "
                f"for (var {counter}:int = 0; {counter} < {self.rng.randint(2, 9)}; {counter}++) "
                f"{{ {body} if (String({t}).length + String({w}).length > 60) {t} = ''; }} note({t}); note({w});")

    def making(self, counter):
        """A loop whose small objects mostly do not outlast a turn."""
        p, last = self.fresh("p"), self.fresh("p")
        kind = self.pick(["*", "*", "Spot"])
        value = self.pick([counter, f"{counter} * 0.5", "a1", "n0", f"{last} ? {last}.x : 1", f"{last} && {last}.y"])
        made = f"new Spot({value}, {self.pick([counter, 'n1', 'i0'])})"
        if kind == "*":
            made = self.pick([made, f"{{x: {value}, y: {counter}}}", f"[{value}, {counter}, 'z']", f"new Made({value})",
                              f"({counter} & 1 ? {made} : {{x: {value}}})", f"{{y: {{x: {value}}}, x: 3}}"])
        steps = [f"note({p}.x);", f"{p}.y = {self.pick([counter, 'n2', value])};", f"{p}.x {self.pick(['=', '+='])} {value};",
                 f"{last} = {p};", f"if ({counter} == 2) {last} = {p};", f"note({last} ? {last}.x : 0); note({last} == {p});",
                 f"a2 = {p}.x; note(a2);", f"if ({counter} == 3) thing = {p};", f"note({p}.length);"]
        steps += [f"things[{counter} & 3] = {p};", f"note({p}[0]); {p}[1] = {value};", f"{p}.z = {counter};"] * (kind == "*")
        steps += [f"note({p}.sum());", f"try {{ note({p}.x.y); risky({counter}); {last} = {p}; }} catch (e:*) {{ note({p}.y); }}"] \
            * (self.handlers and kind == "Spot")
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(1, 5)))
        return (f"var {last}:{kind} = null; for (var {counter}:{self.pick(['int', '*'])} = 0; {counter} < {self.rng.randint(3, 7)}; "
                f"{counter}++) {{ var {p}:{kind} = {made}; {body} }} note({last} ? {last}.y : 0); note({p}.x);")

    def enclosing(self, counter):
        """A loop whose functions mostly do not outlast a turn."""
        f, last = self.fresh("f"), self.fresh("f")
        value = self.pick([counter, f"{counter} * 0.5", "n0", "i0", "a1"])
        made = self.pick([f"adder({value})", f"counting({value}, {self.pick([counter, '1', '0.5'])})",
                          f"chain(adder({value}), {self.pick(['note', 'adder(1)', last + ' || note'])})",
                          f"({counter} & 1 ? adder({value}) : {self.pick(['note', last + ' || scale'])})"])
        steps = [f"note({f}({value}));", f"note({f}(1) + {f}(2));", f"{last} = {f};", f"if ({counter} == 2) {last} = {f};",
                 f"note({last} ? {last}({counter}) : 0);", f"note({last} == {f});", f"if ({counter} == 3) handlers[0] = {f};",
                 f"note(twice({f}, {counter}));", f"note({f}.z); {f}.z = {counter};", f"a2 = {f}.call(null, {value}); note(a2);",
                 f"if ({counter} == {self.pick('123')}) {f} = {self.pick(['note', last + ' || scale', 'adder(a1)'])};"]
        if self.handlers:
            steps.append(f"try {{ note({f}(risky({counter}))); {last} = {f}; }} catch (e:*) {{ note({f}(e)); }}")
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(1, 5)))
        return (f"var {last}:* = null; for (var {counter}:{self.pick(['int', '*'])} = 0; {counter} < {self.rng.randint(3, 7)}; "
                f"{counter}++) {{ var {f}:* = {made}; {body} }} note({last} ? {last}(1) : 0); note({f}(2));")

    def meeting(self, counter):
        """A loop that meets objects of many kinds, while their methods and prototypes change."""
        o, value = self.fresh("o"), self.pick([counter, "0.5", "'s'", "a1", "i0"])
        steps = [f"note({o}.m({value}));", f"note({o}.v + {o}.w);", f"note({o}.add({counter}) + {o}.m({o}.v));", f"{o}.v = {value};",
                 f"{o}.w = {value};", f"note(change({o}, {value}) + vOf({o}));", f"note(half.call({o}, {value}) + {o}.w);",
                 f"{o} = met({counter} + {self.rng.randint(0, 6)});", f"{o} = met({self.rng.randint(0, 6)});",
                 f"{self.pick(['Leaf', 'Root'])}.prototype.m = {self.pick(['half', 'note', 'function(x) { return x + this.w; }'])};",
                 f"{self.pick(['Leaf', 'Root'])}.prototype.v = {value};", "delete Leaf.prototype.v; delete Leaf.prototype.m;",
                 f"if ({counter} == {self.pick('1234')}) collectGarbage();"]
        if self.handlers:
            steps += [f"try {{ note({value} + {o}.far); }} catch (e:*) {{ note({o}.v); }}",
                      f"try {{ delete {o}.v; {o}.m = {self.pick(['half', 'note'])}; }} catch (e:Error) {{ note(e.errorID + {o}.m(1)); }}"]
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(2, 6)))
        return (f"var {o}:* = met({self.pick(['i0 & 7', '0', '1', '2', '5', '6'])}); "
                f"for (var {counter}:{self.pick(['int', '*'])} = 0; {counter} < {self.rng.randint(3, 9)}; {counter}++) {{ {body} }}")

    def sending(self, counter):
        """A loop that hands literals, which get further properties on their way, to several functions."""
        o, receivers = self.fresh("o"), self.fresh("f")
        value = self.pick([counter, f"{counter} * 0.5", "'s' + " + counter, "a1", "box"])
        functions = self.rng.sample(["vOf", "half", "note", "plain", "box.measure", "function(x) { x.late = this; return x.v; }",
                                     "function(x, y = 3) { x.w = x.v; return x.w + y; }", "function(x:Number) { return x; }"], k=4)
        steps = [f"{o}.late = {value};", f"{o}.later = {o}.late;", f"delete {o}.late;", f"{o}.v {self.pick(['=', '+='])} {value};",
                 f"{o}.w = 'w'; {o}.x = {o}; {o}.y = [{o}.v]; {o}.z = 0.5;", f"thing = {o};", f"note({o}.late); note({o}.w);",
                 f"for (a2 in {o}) note(a2);", f"note({receivers}[{counter} % 3]({o}));", f"a2 = {receivers}[{counter} % 3]; note(a2({{v: {counter}}}));",
                 f"note({receivers}[{counter} % 3].call({o}, {o}));", f"{receivers}[2] = {functions[3]};"]
        body = " ".join(self.rng.choices(steps, k=self.rng.randint(3, 8)))
        literal = self.pick(["{}", f"{{v: {value}}}", f"{{v: {counter}, late: {value}}}"])
        return (f"var {receivers}:* = [{', '.join(functions[:3])}]; for (var {counter}:int = 0; {counter} < {self.rng.randint(4, 12)}; "
                f"{counter}++) {{ var {o}:* = {literal}; {body} }}")

    def sum(self, counter):
        """A loop without calls, as most of a movie's time goes into."""
        vector, place = self.pick(["ints", "uints", "reals"]), self.pick(LOCALS)
        term = vector + self.pick([f"[{counter}]", f"[{counter}] * n0", f"[{counter} + 1 & 3] * i0 + n1",
                                   f"[{counter}] / 2 + ints[3 - {counter} % 4]"])
        return self.pick([
            f"for (var {counter}:int = 0; {counter} < {vector}.length; {counter}++) "
            f"{place} {self.pick(['+=', '-=', '^=', '='])} {term};",
            f"for (var {counter}:int = 3; {counter} >= 0; --{counter}) "
            f"{{ {vector}[{counter}] = {term}; {place} += {vector}[{counter}]; }}",
            f"for (var {counter}:uint = 0; {counter} < 4; {counter}++) "
            f"{{ n2 = n2 * 0.5 + {term}; if (n2 > n3) {place} = {counter}; else n3 -= n2; }}",
        ])

    def switch(self, depth, value):
        known = ["0", "1", "2", "3", "4", "-1", "7", '"x"', "0.5", "i1"][:self.pick([5, 7, 10])]
        labels = self.rng.sample(known, self.rng.randint(1, 5))
        cases = [f"case {label}: {self.block(depth)} {self.pick(['', 'break;'])}" for label in labels]
        cases.insert(self.rng.randint(0, len(cases)), f"default: {self.block(depth)}")
        return f"switch ({value}) {{ {' '.join(cases)} }}"

    def branch(self, depth, e):
        """An instruction that jumps over a statement."""
        over, body = self.fresh("over"), self.block(depth)
        how = self.pick(["lt", "le", "gt", "ge", "nlt", "nle", "ngt", "nge", "eq", "ne", "stricteq", "strictne",
                         "true", "false"])
        operands = e() if how in ["true", "false"] else f"{e()}, {e()}"
        return f"%if{how}({operands}; {over}); {body} %target(; {over});"

    def closure(self, name):
        """Reads and writes the variables of the function around it."""
        self.in_closure = True
        outside = list(self.counters)
        body = " ".join(self.statement(1) for _ in range(self.rng.randint(1, 2)))
        self.texts_left = 0
        signature = (f"({self.pick(['x:*', 'x:int', 'x:Number = 2', '...x'])})"
                     f":{self.pick(['*', 'int', 'uint', 'Number', 'Boolean'])}")
        text = f"  var {name}:Function = function{signature} {{ {body} return {self.expression(2)}; }};"
        self.in_closure, self.counters = False, outside
        return text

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
            (0.3, lambda: self.pick(["small = i2 & 3;"] if self.closures else
                                    ["%inclocal(; n0);", "%declocal(; n1);", "%declocal_i(; i1);", "small = i2 & 3;"])),
            (0.3, lambda: f"box = {self.pick(['any as Box || box', 'boxes[0]', 'box.next || box', '(box.next = new Crate(i0))'])};"),
            (0.5, lambda: f"any = {self.pick(['box', 'kit', 'new Odd()', 'new Crate(i0)', 'plain(i0)'])};"),
            (0.3, lambda: self.pick(["calls = %s;", "handlers[i0 & 3] = %s;", "handlers[1] = %s;"]) %
                          self.pick(["note", "scale", "risky" if self.handlers else "note", "box.measure"])),
            (0.2, lambda: self.pick(["list.length = %s;", "ints.push(%s);", "reals.length = %s;", "list.push(%s);", "numbers.push(%s);",
                                    "numbers.push(n0 * (%s));"]) %
                          f"({e()}) & 7"),
            # a table's for-in goes by addresses, which each way has of its own: only the sum is the same
            (1, lambda: self.pick(["thing = {y: %s, x: i0};", "thing = {x: %s};", "thing = new Made(%s);", "delete thing.x;",
                                   "thing.z = %s;", "thing[i0 & 3] = %s;", "thing['k' + (i0 & 7)] = %s;",
                                   "thing.x = {x: %s, y: thing.y}; thing.y = thing.x.x;", "delete thing['k' + (i0 & 7)];",
                                   "for (a2 in thing) i2 += (a2 + thing[a2]).length; a2 = i2;", "note('x' in thing); note(thing['k' + (i1 & 7)]);", "thing.m = note;", "Made.prototype.z = %s;",
                                   "Made.prototype.m = note;", "Made.prototype.m = scale;"]).replace("%s", e())),
            (0.2, lambda: self.pick(["delete list[1];", "delete table.x;", "list[i0 & 3] = box;", "boxes[1] = kit;", "boxes[1] = null;",
                                          "boxes[i0 & 1] = new Crate(i1);", "boxes[i1 & 1] = boxes[1] || box;"])),
        ]
        if not self.closures and not self.handlers:  # a register takes any type, until paths meet
            forms.append((0.5, lambda: f"%setlocal({e()}; a0); {self.place(1)} = a0 {self.pick('+-*%&')} {e()}; "
                                       "%setlocal(%coerce_a(a0); a0);"))
        if self.loops:
            forms.append((1, lambda: f"if {self.condition(2)} {self.pick(['break', 'continue'])};"))
        if depth < 3 and not self.in_closure:
            forms.append((0.1, lambda: f"if {self.condition(2)} return {e()};"))
        if depth > 0:
            forms += [
                (2, lambda: f"if ({harmless()}) {self.block(depth)}"),
                (2, lambda: f"if {self.condition(3)} {self.block(depth)} else {self.block(depth)}"),
                (3, lambda: self.loop(depth)),
                (1, lambda: self.switch(depth, self.pick([f"{e()} & 3", f"{e()} & 3", "i0", "a0", e()]))),
                (1, lambda: self.branch(depth, e)),
            ]
        if depth > 0 and self.closures and not self.in_closure and not self.handlers:
            forms.append((0.5, lambda: f"with ({self.pick(['box', 'table', f'{{i0: {e()}, a0: {e()}}}'])}) "
                                       f"{self.block(depth)}"))
        if depth > 0 and self.handlers:
            forms += [
                (3, lambda: f"try {self.block(depth)} catch (e:{self.pick(['*', '*', 'int', 'Error'])}) "
                            f"{{ note(e); {self.block(depth)} }}"),
                (0.5, lambda: f"try {self.block(depth)} finally {{ {self.pick(LOCALS)} = {e()}; }}"),
                (0.5, lambda: f"{self.pick(['box', 'any'])}.danger = {e()};"),
                (0.3, lambda: f"if {self.condition(2)} throw {e()};"),
            ]
        return self.rng.choices([form for _, form in forms], [weight for weight, _ in forms])[0]()

    def text(self, name):
        variables = {**LOCALS, **LOOSE_LOCALS}
        parameters = [f"p:{self.pick(['*', 'int', 'Number'])}", f"q:{self.pick(['*', 'uint'])} = 1",
                      "...r" if self.takes_more else "r:Number = NaN"]
        returned = self.pick(["*", "*", "int", "uint", "Number", "Boolean", "Object"])
        lines = [f"{'public ' * self.is_method}function {name}({', '.join(parameters)}):{returned} {{"]
        lines += [f"  var {v}:{t} = {self.pick(NUMBERS + INTS + ['p', 'q'] * 6 + OTHERS)};" for v, t in variables.items()]
        lines.append("  var small:* = 1;" + OBJECTS % (self.pick(["Box", "Crate"]), self.pick(["box", "new Gauge()"]),
                                                       self.pick(["list", "reals", "ints", "table"]),
                                                       self.pick(["Kit", "FullKit"])))
        if self.closures:
            lines += [self.closure("g0"), self.closure("g1")]
        lines += ["  " + self.statement(3) for _ in range(self.rng.randint(2, 7))]
        shown = [*variables, *FIELDS[:4], *LOOSE_FIELDS[:5], *LOOSE_FIELDS[-3:], "ints", "uints", "reals", "numbers", "list[0]", "list[2]"]
        lines.append("  " + " ".join(f"note({v});" for v in shown))
        lines.append(f"  return {self.expression(2)};\n}}")
        if self.is_method:
            lines = [f"class {name.upper()} extends Kit {{", *lines, "}"]
        function = f"new {name.upper()}().{name}" if self.is_method else name
        lines += [f'run("{name}", {function}, {self.pick(NUMBERS + OTHERS)}, {self.pick(NUMBERS)});' for _ in range(2)]
        return "\n".join(lines)


def program(seed):
    rng = random.Random(seed)
    kit = Kit(rng)
    return PRELUDE + kit.text + "\n".join(Function(rng, kit).text(f"f{n}") for n in range(FUNCTIONS)) + "\n"


def agrees(runner, seed):
    with tempfile.NamedTemporaryFile("w", suffix=".od3") as file:
        file.write(program(seed))
        file.flush()
        run = subprocess.run([runner, "-p", *WAYS, file.name], capture_output=True, text=True, errors="replace")
    lines, count = re.sub("@[0-9a-f]{8}", "", run.stdout).splitlines(), 2 * FUNCTIONS  # without addresses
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
