#!/usr/bin/env python3
"""Writes tables.cpp from aac.txt, which holds the tables of ISO/IEC 14496-3 in these lines:

code NAME    the symbols in the order of their words, two characters each; a capital sets the length of the words
             that follow (A is 1). Codes 1 to 4: four values as a number to the base 3, in hexadecimal; 5 to 11: two
             digits; all others: a difference + 60, in hexadecimal. Signed values count from their lowest.
long, short  band widths for the listed indexes of the sampling frequency
tns, pred    by that index, the most bands for noise shaping (long / short) and for prediction
qmf          the first 321 of the 640 taps of the prototype filter, times 2^23; base64 of 24-bit numbers
noise        512 complex numbers times 32767; base64 of 16-bit numbers
"""
import base64
import itertools
import pathlib
import textwrap

HERE = pathlib.Path(__file__).parent
LINES = [line.split() for line in (HERE / "aac.txt").read_text().splitlines()]
NAMED_CODES = {
    "sf": "kScaleFactorWords", "envT15": "kFineLevelTimeWords", "envF15": "kFineLevelFrequencyWords",
    "envT30": "kCoarseLevelTimeWords", "envF30": "kCoarseLevelFrequencyWords",
    "balT15": "kFineBalanceTimeWords", "balF15": "kFineBalanceFrequencyWords",
    "balT30": "kCoarseBalanceTimeWords", "balF30": "kCoarseBalanceFrequencyWords",
    "noiseT": "kNoiseLevelTimeWords", "noiseBalT": "kNoiseBalanceTimeWords",
    "iidT": "kIidTimeWords", "iidF": "kIidFrequencyWords", "iidFineT": "kFineIidTimeWords",
    "iidFineF": "kFineIidFrequencyWords", "iccT": "kIccTimeWords", "iccF": "kIccFrequencyWords",
}


def line(key):
    return next(words[1:] for words in LINES if words[0] == key)


def code(name):
    """{symbol: (bits, length)}. The symbol of a pair is its two digits to the base 17."""
    text = next(words[2] for words in LINES if words[:2] == ["code", name])
    base, bias = (16, 60) if not name.isdigit() else (16, 0) if int(name) <= 4 else (17, 0)
    words, position, length = {}, 0, 0
    while text:
        if text[0].isupper():
            length, text = ord(text[0]) - ord("@"), text[1:]
        words[int(text[:2], base) - bias] = (position >> (20 - length), length)
        position, text = position + (1 << (20 - length)), text[2:]
    assert position == 1 << 20, name
    return words


def band_edges(kind, index):
    widths = next(words[2:] for words in LINES if words[0] == kind and str(index) in words[1][:-1].split(","))
    runs = [(entry + "*1").split("*") for entry in widths]
    return [0, *itertools.accumulate(int(run[0]) for run in runs for _ in range(int(run[1])))]


def numbers(key, size):
    data = base64.b64decode(line(key)[0])
    return [int.from_bytes(data[i:i + size], "big", signed=True) for i in range(0, len(data), size)]


def array(declaration, items):
    text = ", ".join(str(item).replace(" ", "~") for item in items) + ","
    rows = textwrap.wrap(text, 106, break_on_hyphens=False)
    return f"{declaration} = {{\n" + "".join(f"    {row}\n" for row in rows).replace("~", " ") + "};\n"


def word_array(name, key):
    words = (f"{{0x{bits:X}, {length}, {symbol}}}" for symbol, (bits, length) in sorted(code(key).items()))
    return array(f"static const PrefixCode::Word {name}[]", words)


def definitions():
    for book in range(1, 12):
        yield word_array(f"kBook{book}", str(book))
    yield array("const CodeWords kSpectrumWords[]", (f"kBook{book}" for book in range(1, 12)))
    for key, name in NAMED_CODES.items():
        yield word_array(name + "Data", key) + f"const CodeWords {name} = {name}Data;\n"

    edges, rows, shaped = {}, [], line("tns")
    for index, rate in enumerate((96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000)):
        long, short = (edges.setdefault(tuple(band_edges(kind, index)), f"k{kind.title()}Edges{rate}")
                       for kind in ("long", "short"))
        rows.append(f"{{{rate}, {{{long}, {shaped[index]}}}, {{{short}, {shaped[13 + index]}}}, {line('pred')[index]}}}")
    for values, name in edges.items():
        yield array(f"static const uint16_t {name}[]", values)
    yield array("const RateTables kRateTables[]", rows)
    yield array("const int32_t kQmfPrototype[]", numbers("qmf", 3))
    yield array("const int16_t kSbrNoise[]", numbers("noise", 2))


if __name__ == "__main__":
    (HERE / "tables.cpp").write_text(
        '// Made by make_tables.py from aac.txt.\n\n#include "media/sound/aac/tables.h"\n\nnamespace aac {\n\n'
        "// clang-format off\n" + "\n".join(definitions()) + "// clang-format on\n\n}  // namespace aac\n")
