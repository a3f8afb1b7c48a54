"""Writes the font engine's font of last resort. Needs python3-fonttools; the output is committed.

    python3 tools/fonts/make_fallback_font.py > src/fonts/sfnt/fallback_font.inc
"""
import io

from fontTools.fontBuilder import FontBuilder
from fontTools.pens.t2CharStringPen import T2CharStringPen

CROSSED_BOX = [
    [(500, 0), (500, 700), (0, 700), (0, 0)],
    [(420, 650), (250, 395), (80, 650)],
    [(450, 95), (280, 350), (450, 605)],
    [(80, 50), (250, 305), (420, 50)],
    [(50, 605), (220, 350), (50, 95)],
]

pen = T2CharStringPen(None, None)
for first, *others in CROSSED_BOX:
    pen.moveTo(first)
    for point in others:
        pen.lineTo(point)
    pen.closePath()

builder = FontBuilder(1000, isTTF=False)
builder.updateHead(flags=3, created=0, modified=0)
builder.setupGlyphOrder([".notdef"])
builder.setupCharacterMap({})
builder.font["cmap"].tables = [t for t in builder.font["cmap"].tables if t.platformID == 3]
builder.setupCFF("NotDef", dict(version="1.000", FullName="NotDef", FamilyName="NotDef", Weight="Normal"),
                 {".notdef": pen.getCharString()}, dict(BlueValues=[0, 0], defaultWidthX=500))
builder.setupHorizontalMetrics({".notdef": (500, 0)})
builder.setupHorizontalHeader(ascent=678, descent=-322, lineGap=200)
builder.setupVerticalMetrics({".notdef": (700, 0)})
builder.setupVerticalHeader(ascent=500, descent=-500, lineGap=1000, caretSlopeRun=1)
builder.setupVerticalOrigins({}, 700)
builder.setupPost(underlinePosition=-75, underlineThickness=50)
builder.setupOS2(
    xAvgCharWidth=500, fsType=8, achVendID="VORL", fsSelection=0x40, ulCodePageRange1=1,
    ySubscriptXSize=650, ySubscriptYSize=600, ySubscriptYOffset=75,
    ySuperscriptXSize=650, ySuperscriptYSize=600, ySuperscriptYOffset=350,
    yStrikeoutSize=50, yStrikeoutPosition=237, sTypoAscender=678, sTypoDescender=-322, sTypoLineGap=200,
    usWinAscent=1000, sxHeight=395, sCapHeight=615)
builder.font["OS/2"].panose["bWeight"] = 5
builder.font.recalcTimestamp = False
file = io.BytesIO()
builder.save(file)

data = file.getvalue()
print("// Made by tools/fonts/make_fallback_font.py. Do not edit.")
for at in range(0, len(data), 18):
    print(" ".join(f"0x{byte:02X}," for byte in data[at:at + 18]))
