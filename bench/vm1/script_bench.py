#!/usr/bin/env python3
"""Prints the CPU time of each line of lines.js here and in Duktape, and the ratio.

    bench/vm1/script_bench.py BUILD_FOLDER [VERSION ...]
"""
import pathlib, resource, statistics, subprocess, sys, tempfile

sys.path.append(str(pathlib.Path(__file__).parents[1]))
from ratio import print_mean, print_ratio

RUNS = 7
SOURCE = pathlib.Path(__file__).with_name("lines.js")
LINES = [f"b{i}" for i in range(1, 14)]
FIRST_KINDS = 8  # plain language; the lines behind them lean on the built-in classes


def duktape(call):
    """What the call prints, and the CPU milliseconds of the whole program."""
    def used():
        usage = resource.getrusage(resource.RUSAGE_CHILDREN)
        return (usage.ru_utime + usage.ru_stime) * 1000

    before = used()
    with tempfile.NamedTemporaryFile("w", suffix=".js") as script:
        script.write(f"{SOURCE.read_text()}\nprint({call});")
        script.flush()
        out = subprocess.check_output(["duk", script.name], text=True)
    return out.strip(), used() - before


def theirs():
    start = statistics.median(duktape("0")[1] for _ in range(RUNS))
    runs = {name: [duktape(name + "()") for _ in range(RUNS)] for name in LINES}
    return {name: (all[0][0], statistics.median(ms for _, ms in all) - start) for name, all in runs.items()}


def ours(program, version):
    results, times = {}, {}
    for _ in range(RUNS):
        for line in subprocess.check_output([program, version, SOURCE], text=True).splitlines():
            name, result, ms = line.split()
            results[name] = result
            times.setdefault(name, []).append(float(ms))
    return {name: (results[name], statistics.median(times[name])) for name in results}


def main(build, versions):
    reference = theirs()
    for version in versions:
        ratios = []
        for name, (result, ms) in ours(f"{build}/bench/vm1/script_bench", version).items():
            wanted, other = reference[name]
            assert result == wanted, f"{name}: {result} instead of {wanted}"
            ratios.append(print_ratio(f"version {version}, {name}, Duktape", ms, other, 1))
        print_mean(f"version {version}, b1 to b{FIRST_KINDS}", ratios[:FIRST_KINDS], 0.5)
        print_mean(f"version {version}, b{FIRST_KINDS + 1} on", ratios[FIRST_KINDS:])


main(sys.argv[1], sys.argv[2:] or ["5", "7"])
