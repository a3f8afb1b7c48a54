"""Prints the number that tests/fonts/cff_test.cpp expects for a font: a digest of its outlines as fontTools reads them."""
import sys

from fontTools.pens.recordingPen import RecordingPen
from fontTools.ttLib import TTFont

font = TTFont(sys.argv[1])
digest = 0
for name in font.getGlyphOrder():
    pen = RecordingPen()
    charstring = font["CFF "].cff[0].CharStrings[name]
    charstring.draw(pen)
    points = []
    for operator, arguments in pen.value:
        if operator == "moveTo":
            start = arguments[0]
        added = [start] if operator == "closePath" else list(arguments)
        if operator in ("moveTo", "curveTo") or added[0] != points[-1]:
            points += added
    for x, y in points + [(charstring.width, 0)]:
        digest = ((digest * 31 + round(x * 65536)) * 31 + round(y * 65536)) % 2**64
print(digest)
