#!/usr/bin/env python3
"""random_frames.py KIND SEED: writes an ADTS stream of random valid frames, with what encoders seldom write.

KIND is lc or main (stereo, at any rate), or sbr1, sbr2 or ps (SBR over a core of noise: mono, stereo, parametric).
What decoders are free to treat differently is avoided.
"""
import copy
import math
import pathlib
import random
import sys

sys.dont_write_bytecode = True
sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[4] / "src/media/sound/aac"))
from make_tables import NAMED_CODES, band_edges, code, line

KIND, SEED = sys.argv[1], int(sys.argv[2])
FRAMES = 24
CODES = {name: code(name) for name in [*NAMED_CODES, *map(str, range(1, 12))]}
ONLY_LONG, START, SHORT, STOP = range(4)
generator = random.Random(SEED)


def between(lowest, highest):
    return lowest + int(generator.random() * (highest - lowest + 1))  # random() is the same in every version


def chance(share=0.5):
    return generator.random() < share


def pick(*choices):
    return choices[between(0, len(choices) - 1)]


class Bits:
    def __init__(self):
        self.text = ""

    def put(self, count, value):
        self.text += format(value & ((1 << count) - 1), f"0{count}b") if count else ""
        return value

    def any(self, count, lowest=0, highest=None):
        return self.put(count, between(lowest, (1 << count) - 1 if highest is None else highest))

    def flag(self, share=0.5):
        return self.put(1, int(chance(share)))

    def word(self, name, symbol):
        self.put(*reversed(CODES[name][symbol]))

    def align(self):
        self.put(-len(self.text) % 8, 0)

    def counted(self, other, escape):
        """Whole bytes behind their count, which goes on in 8 bits more from 15 on."""
        other.align()
        count = len(other.text) // 8
        if self.put(4, min(count, 15)) == 15:
            self.put(8, count - escape)
        self.text += other.text


# ---- The core

class Window:
    def __init__(self, bits, before, index, plain):
        self.sequence = ONLY_LONG if plain else pick(SHORT, STOP) if before in (START, SHORT) else pick(ONLY_LONG, ONLY_LONG, START)
        self.short = self.sequence == SHORT
        self.edges = band_edges("short" if self.short else "long", index)
        bits.put(3, self.sequence)
        bits.flag(0.5 * (before is not None))  # the shape before the first is not settled
        most = len(self.edges) - 1
        self.bands = bits.any(4 if self.short else 6, most if plain else pick(0, most // 2, most), most)
        self.groups = [1]
        if self.short:
            for _ in range(7):
                self.groups += [0] * (1 - bits.flag())
                self.groups[-1] += 1
        elif bits.flag(0.9 * (KIND == "main" and self.bands >= int(line("pred")[index]))):
            if bits.flag():
                bits.any(5, 1, 30)
            for _ in range(int(line("pred")[index])):
                bits.flag()


def write_sections(bits, window, choices):
    books, width = [], 3 if window.short else 5
    for _ in window.groups:
        books.append([])
        while len(books[-1]) < window.bands:
            length = between(1, min(pick(3, 60), window.bands - len(books[-1])))
            books[-1] += [bits.put(4, pick(*choices))] * length
            while bits.put(width, min(length, (1 << width) - 1)) == (1 << width) - 1:
                length -= (1 << width) - 1
    return books


def write_tns(bits, window):
    for _ in range(8 if window.short else 1):
        filters = bits.any(1 if window.short else 2)
        resolution = 3 + bits.flag() if filters else 0
        for _ in range(filters):
            bits.any(4 if window.short else 6, 0, 15 if window.short else 25)
            order = bits.any(3) if window.short else bits.any(5, 0, 20 if KIND == "main" else 12)
            if order:
                bits.flag()
                width = resolution - bits.flag()
                for i in range(order):
                    bits.any(width) if i < 2 else bits.any(width, -1, 1)


def write_lines(bits, book, count):
    size = 4 if book <= 4 else 2
    largest = (1, 1, 2, 2, 4, 4, 7, 7, 12, 12, 16)[book - 1]
    signed = book in (1, 2, 5, 6)
    for _ in range(count // size):
        values = [between(-largest * signed, largest) for _ in range(size)]
        base = 3 if size == 4 else 17
        bits.word(str(book), sum((value + largest * signed) * base ** i for i, value in enumerate(reversed(values))))
        for value in values:
            if value and not signed:
                bits.flag()
        for _ in range(values.count(16)):
            prefix = between(0, 8) if chance(0.05) else 0
            bits.put(prefix + 1, -2)
            bits.any(prefix + 4)


def write_channel(bits, window, read_window, choices, plain):
    factor, position = bits.put(8, 140), 0
    window = window or read_window()
    books = write_sections(bits, window, choices)
    for book in sum(books, []):
        if book >= 14:
            before, position = position, between(-8, 20)
            bits.word("sf", position - before)
        elif book:
            before, factor = factor, between(135, 145) if plain else between(90, 110 if book == 11 else 150)
            bits.word("sf", factor - before)
    if bits.flag(0.5 * (not plain and not window.short and window.edges[window.bands] > 200)):
        pulses = bits.any(2) + 1
        bits.any(6, 0, 4)
        for _ in range(pulses):
            bits.any(9)
    if bits.flag(0.5 * (not plain)):
        write_tns(bits, window)
    bits.put(1, 0)
    for length, group in zip(window.groups, books):
        for band, book in enumerate(group):
            if 0 < book < 12:
                write_lines(bits, book, length * (window.edges[band + 1] - window.edges[band]))
    return window


class Core:
    def __init__(self, index, channels, plain):
        self.index, self.plain, self.sequences = index, plain, [None] * channels

    def write(self, bits):
        pair = len(self.sequences) == 2
        bits.put(7, pair << 4)
        window, mid_side = None, 0
        if pair and bits.flag(0.6 * ((self.sequences[0] in (START, SHORT)) == (self.sequences[1] in (START, SHORT)))):
            window = Window(bits, self.sequences[0], self.index, self.plain)
            mid_side = bits.any(2, 0, 2)
            for _ in range(len(window.groups) * window.bands * (mid_side == 1)):
                bits.flag()
        for channel, before in enumerate(self.sequences):
            choices = (1, 2, 3) if self.plain else (*range(12), *(14, 15) * (channel == 1 and window is not None and mid_side < 2))
            used = write_channel(bits, window, lambda: Window(bits, before, self.index, self.plain), choices, self.plain)
            self.sequences[channel] = used.sequence


def write_other_elements(bits):
    if chance(0.2):
        bits.put(7, 4 << 4)
        aligned, count = bits.flag(), pick(0, 3, 255, 300)
        if bits.put(8, min(count, 255)) == 255:
            bits.put(8, count - 255)
        if aligned:
            bits.align()
        bits.put(8 * count, -1)
    if chance(0.2):
        filling = Bits()
        filling.put(8 * pick(0, 1, 14, 15, 40), 0)
        bits.put(3, 6)
        bits.counted(filling, 14)


# ---- Spectral band replication

START_OFFSETS = {
    16000: range(-8, 8), 22050: (*range(-5, 8), 9, 11, 13), 24000: (-5, *range(-3, 8), 9, 11, 13, 16),
    32000: (-6, -4, *range(-2, 8), 9, 11, 13, 16), 44100: (-4, *range(-2, 8), 9, 11, 13, 16, 20),
    96000: (*range(-2, 8), 9, 11, 13, 16, 20, 24)}


def nearest(value):
    return math.floor(value + 0.5)


def steps(first, end, count):
    edges = [nearest(first * (end / first) ** (i / count)) for i in range(count + 1)] if count else []
    return sorted(high - low for low, high in zip(edges, edges[1:]))


def sbr_bands(rate, start, stop, crossover, scale, alter, noise):
    """The edges of the high and of the low resolution and the count of noise bands, or None."""
    lowest = 3000 if rate < 32000 else 4000 if rate < 64000 else 5000
    first = nearest(lowest * 128 / rate) + START_OFFSETS[rate if rate in START_OFFSETS else 44100 if rate <= 64000 else 96000][start]
    end = nearest(lowest * 256 / rate)
    end = min(64, (stop - 12) * first if stop > 13 else end + sum(steps(end, 64, 13)[:stop]))
    if not 8 <= end - first <= (48 if rate <= 32000 else 35 if rate == 44100 else 32) or end > 3.5 * first:
        return None  # also where very many patches are needed
    if scale == 0:
        widths = [1 + alter] * (2 * ((end - first + 2 * alter) // (2 + 2 * alter)))
        rest = end - first - sum(widths)
        for i in range(abs(rest)):
            widths[i if rest < 0 else -1 - i] += 1 if rest > 0 else -1
    else:
        middle = 2 * first if end / first > 2.2449 else end
        widths = steps(first, middle, 2 * nearest((7 - scale) * math.log2(middle / first)))
        if middle < end:
            upper = steps(middle, end, 2 * nearest((7 - scale) * math.log2(end / middle) / (1.3 if alter else 1)))
            change = max(0, min(widths[-1] - upper[0], (upper[-1] - upper[0]) // 2))
            widths += sorted([upper[0] + change, *upper[1:-1], upper[-1] - change])
    high = [first + sum(widths[:i]) for i in range(crossover, len(widths) + 1)]
    if len(high) < 5 or min(widths) < 1 or high[0] > 32:
        return None
    low = sorted({high[0], *high[::-2]})
    noise_bands = max(1, nearest(noise * math.log2(end / high[0])))
    return (high, low, noise_bands) if noise_bands <= min(5, len(low) - 1) else None


class Grid:
    def __init__(self, bits, start, coarse):
        while True:
            free_start, free_end = start > 0 or chance(), chance()
            self.end = between(0, 3) * free_end
            lengths = [[between(0, 3) for _ in range(between(0, 3) * free)] for free in (free_start, free_end)]
            count = len(sum(lengths, [])) + 1
            if count <= 5 and sum(2 * length + 2 for length in sum(lengths, [])) < 16 + self.end - start:
                break
        bits.put(2, 2 * free_start + free_end)
        if free_start or free_end:
            for free, value in (free_start, start), (free_end, self.end), (free_start, len(lengths[0])), (free_end, len(lengths[1])):
                bits.put(2 * free, value)
            for length in sum(lengths, []):
                bits.put(2, length)
            bits.any(count.bit_length(), 0, count)
            self.resolutions = [bits.flag() for _ in range(count)][::1 if free_start else -1]
        else:
            count = 1 << bits.any(2, 0, 2)
            self.resolutions = [bits.flag()] * count
        self.coarse = coarse and (free_start or free_end or count > 1)


class SbrChannel:
    """Levels are kept by subband, and balances as they are coded."""

    def __init__(self):
        self.grid, self.levels, self.floors, self.form = None, {}, [], None

    def write_directions(self, bits, form):
        count, goes_on = len(self.grid.resolutions), self.form == (form, self.grid.coarse)
        self.form = form, self.grid.coarse
        self.in_time = [[bits.flag(0.5 * (i > 0 or goes_on)) for i in range(number)] for number in (count, min(count, 2))]

    def write_envelopes(self, bits, bands, balance):
        name = ("bal" if balance else "env") + "%s" + ("30" if self.grid.coarse else "15")
        span = ((0, 24), (0, 12))[self.grid.coarse] if balance else ((20, 34), (10, 17))[self.grid.coarse]
        for resolution, in_time in zip(self.grid.resolutions, self.in_time[0]):
            edges = bands[1 - resolution]
            before = [self.levels[k] for k in edges[:-1]] if in_time else None
            values = write_row(bits, name % "T", name % "F", 7 - balance - self.grid.coarse, len(edges) - 1, before, span)
            self.levels = {k: value for value, low, high in zip(values, edges, edges[1:]) for k in range(low, high)}

    def write_floors(self, bits, count, balance):
        names = ("noiseBalT", "balF30") if balance else ("noiseT", "envF30")
        for in_time in self.in_time[1]:
            self.floors = write_row(bits, *names, 5, count, self.floors if in_time else None, (0, 12))


def write_row(bits, time_code, frequency_code, first_bits, count, before, span):
    values = [between(*span) for _ in range(count)]
    for i, value in enumerate(values):
        if before:
            bits.word(time_code, value - before[i])
        elif i == 0 and first_bits:
            bits.put(first_bits, value)
        else:
            bits.word(frequency_code, value - (values[i - 1] if i else 0))
    return values


class Stereo:
    def __init__(self):
        self.many = chance()  # 34 bands throughout, or 20
        self.modes = None

    def write(self, bits):
        if bits.flag(0.3 if self.modes else 1):
            self.modes, self.last = [], [None, None]
            sure = between(0, 1)
            for i in range(2):
                coded = bits.flag(1 if i == sure else 0.8)
                bands = 2 if self.many and i == sure else between(0, 1 + self.many)
                self.modes.append(bits.put(3, bands + pick(0, 3)) if coded else None)
            bits.put(1, 0)
        if bits.flag():
            borders = sorted({between(0, 31) for _ in range(between(1, 2))})
            count = bits.put(2, len(borders) - 1) + 1
            for border in borders:
                bits.put(5, border)
        else:
            count = (0, 1, 2, 4)[bits.any(2, self.last == [None, None], 2 if self.many else 3)]
        for i, mode in enumerate(self.modes):
            name, span = ("icc", (0, 7)) if i else ("iidFine", (-15, 15)) if (mode or 0) > 2 else ("iid", (-7, 7))
            for _ in range(count * (mode is not None)):
                before = self.last[i] if bits.flag(0.5 * bool(self.last[i])) else None
                centre = between(span[0] + 1, span[1] - 1)
                self.last[i] = write_row(bits, name + "T", name + "F", 0, (10, 20, 34)[mode % 3], before, (centre - 1, centre + 1))


class Sbr:
    def __init__(self, rate, channels):
        self.rate, self.channels, self.range = rate, [SbrChannel() for _ in range(channels)], None
        self.stereo = Stereo() if KIND == "ps" else None
        self.limiter = between(0, 3), between(0, 3), between(0, 1), between(0, 1)

    def write_header(self, bits):
        self.coarse = bits.flag()
        if not self.range or (chance(0.4) and not self.stereo and not any(channel.grid.end for channel in self.channels)):
            self.bands, before = None, self.range
            while not self.bands or self.range == before:
                self.range = [between(0, most) for most in (15, 15, 3, 3, 1, 3)]
                self.bands = sbr_bands(self.rate, *self.range)
            self.limiter = between(0, 3), between(0, 3), between(0, 1), between(0, 1)
        for count, value in zip((4, 4, 3, 4, 2, 1, 2, 2, 2, 1, 1), (*self.range[:3], 3, *self.range[3:], *self.limiter)):
            bits.put(count, value)

    def write(self, bits):
        bits.put(4, 13)
        range_before = self.range
        if bits.flag(0.3 if self.range else 1):
            self.write_header(bits)
        if bits.flag(0.2):
            bits.any(4 * len(self.channels))
        ends = [channel.grid.end if channel.grid else 0 for channel in self.channels]
        coupled = len(ends) == 2 and bits.flag(0.6 * (ends[0] == ends[1]))
        for i, channel in enumerate(self.channels):
            channel.grid = self.channels[0].grid if i and coupled else Grid(bits, ends[i], self.coarse)
        for channel in self.channels:
            channel.write_directions(bits, (self.range, coupled))
        bits.any(2 * self.bands[2] * (len(ends) - coupled))
        order = [(i, part) for i in range(len(ends)) for part in (0, 1)]
        for i, part in order if coupled else sorted(order, key=lambda entry: entry[1]):
            if part == 0:
                self.channels[i].write_envelopes(bits, self.bands, int(i and coupled))
            else:
                self.channels[i].write_floors(bits, self.bands[2], i and coupled)
        for _ in self.channels:
            for _ in range((len(self.bands[0]) - 1) * bits.flag(0.6 * (self.range == range_before))):
                bits.flag(0.3)
        if bits.put(1, self.stereo is not None):
            extension = Bits()
            extension.put(2, 2)
            self.stereo.write(extension)
            bits.counted(extension, 15)


def fitting_payload(sbr):
    """Longer ones are passed over."""
    while True:
        attempt, payload = copy.deepcopy(sbr), Bits()
        attempt.write(payload)
        if len(payload.text) <= 127 * 8:
            return attempt, payload


def main():
    replicates = KIND not in ("lc", "main")
    index, channels = 3 + SEED % 9 if replicates else SEED % 12, 1 if KIND in ("sbr1", "ps") else 2
    rate = (96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000)[index]
    core, sbr = Core(index, channels, replicates), Sbr(2 * rate, channels)
    for _ in range(FRAMES):
        bits = Bits()
        core.write(bits)
        if replicates:
            sbr, payload = fitting_payload(sbr)
            bits.put(3, 6)
            bits.counted(payload, 14)
        write_other_elements(bits)
        bits.put(3, 7)
        bits.align()
        header = Bits()
        for count, value in (16, 0xFFF1), (2, KIND != "main"), (4, index), (4, channels), (17, 7 + len(bits.text) // 8), (13, 0x1FFC):
            header.put(count, value)
        text = header.text + bits.text
        sys.stdout.buffer.write(int(text, 2).to_bytes(len(text) // 8, "big"))


main()
