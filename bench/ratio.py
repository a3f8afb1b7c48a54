"""What bench/measure.h is for C++."""
import math, statistics


def print_ratio(name, ours, theirs, goal=None):
    ratio = ours / theirs
    aim = f"  goal {goal:.2f}{'  MISSED' if ratio > goal else ''}" if goal else ""
    print(f"{name:46} {ours:10.2f} {theirs:10.2f}  ratio {ratio:5.2f}{aim}", flush=True)
    return ratio


def print_mean(name, ratios, goal=None):
    print_ratio(f"{name}, mean", math.exp(statistics.fmean(map(math.log, ratios))), 1, goal)
