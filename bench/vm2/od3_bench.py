#!/usr/bin/env python3
"""Prints the CPU time of the second machine's lines beside their twins: interpreted beside Lua 5.4, compiled beside
Node.js, compiled beside interpreted, everyday programs and the core classes beside those of Node.js.

    bench/vm2/od3_bench.py BUILD_FOLDER
"""
import pathlib, re, subprocess, sys, tempfile

sys.path.append(str(pathlib.Path(__file__).parents[1]))
from ratio import print_mean, print_ratio

HERE = pathlib.Path(__file__).parent
NODE_DRIVER = """
for (const name of process.argv.slice(2)) {
  let least = 1e9, result;
  for (let run = 0; run < 5; run++) {
    const before = process.cpuUsage();
    result = eval(name)();
    const used = process.cpuUsage(before);
    least = Math.min(least, (used.user + used.system) / 1000);
  }
  console.log(name, result, least);
}"""


def lines(letter, count):
    return [f"{letter}{i}" for i in range(1, count + 1)]


def timed(*command):
    rows = map(str.split, subprocess.check_output(command, text=True).splitlines())
    return {row[0]: (" ".join(row[1:-1]), float(row[-1])) for row in rows}


def as_javascript(text):
    """An OD3 text without its types. No member may be called by its bare name."""
    text = re.sub(r"(?m)^interface .*\n| implements \w+", "", text)
    text = re.sub(r"new Vector\.<[\w.<>]+\((\w*)\)", r"new Array(\1).fill(0)", text)
    text = re.sub(r"(?<=[\w)]):([A-Z]\w*(\.<[\w.<>]+)?|int|uint|void|\*)", "", text)
    text = re.sub(r"(?m)^class (\w+)(.*\n(?:  .*\n)*?)  public function \1\(", r"class \1\2  constructor(", text)
    text = re.sub(r"\b(override |public |private )+(function |var )?", "", text)
    return "function int(x) { return x | 0; }\n" + re.sub(r"for each \((.*?) in ", r"for (\1 of ", text)


def node(source, names, *options):
    text = (HERE / source).read_text()
    with tempfile.NamedTemporaryFile("w", suffix=".js") as script:
        script.write((as_javascript(text) if source.endswith(".od3") else text) + NODE_DRIVER)
        script.flush()
        return timed("node", *options, script.name, *names)


def table(ours, theirs, peer, goals, *groups):
    """`goals` tells the goal of a line, each of `groups` has lines and the goal of their mean."""
    ratios = {}
    for name, (result, ms) in ours.items():
        assert result == theirs[name][0], f"{name}: {result} instead of {theirs[name][0]}"
        ratios[name] = print_ratio(f"{name}, {peer}", ms, theirs[name][1], goals.get(name))
    for names, goal in groups:
        print_mean(f"{peer}: {names[0]} to {names[-1]}", [ratios[name] for name in names], goal)


def main(build):
    def here(way, source, names):
        return timed(f"{build}/bench/vm2/od3_bench", way, HERE / source, *names)

    c, u, t, m, k, starts = lines("c", 9), lines("u", 6), lines("t", 9), lines("m", 4), lines("k", 9), ["boot", "many"]
    interpreted = here("interpreted", "lines.od3", c) | here("interpreted", "untyped.js", u)
    compiled = here("compiled", "lines.od3", c) | here("compiled", "untyped.js", u)
    table(interpreted, timed("lua5.4", HERE / "lines.lua", *c, *u), "interpreted, Lua", dict.fromkeys(c, 1.6), (c, 1), (u, None))
    table(compiled, interpreted, "compiled, interpreted", {}, (c, None), (u, None))
    table(here("compiled", "lines.od3", starts), here("interpreted", "lines.od3", starts), "compiled, interpreted", {})
    fast = t[:4] + ["t6"]
    table(here("compiled", "lines.od3", t + m), node("lines.js", t + m), "compiled, Node.js",
          dict.fromkeys(fast, 2.5) | dict.fromkeys(["t5", "t7", "t9"], 4), (fast, 1.3), (m, None))
    programs = re.findall(r"(?m)^function (\w+)\(\)", (HERE / "programs.od3").read_text())
    table(here("compiled", "programs.od3", programs), node("programs.od3", programs), "compiled, Node.js",
          dict.fromkeys(programs, 3), (programs, 1.5))
    table(here("interpreted", "classes.js", k), node("classes.js", k, "--jitless"), "core classes, Node.js without its compiler",
          dict.fromkeys(k, 1.5) | {"k2": 0.1}, (k, 0.7))


main(sys.argv[1])
