"""Writes a CABAC stream of field pairs and some frames to standard output.

x264 makes no field pictures and uses only the first table of start values, so the macroblocks here are chosen
at random and written without pictures behind them. The tables are read from the decoder's source: the frames'
sum comes from ffmpeg, so a wrong entry shows.
"""
import pathlib, random, re, sys
from h264kit import IO, nal, pps, slh, sps

WIDTH, HEIGHT, PICTURES = 5, 4, 19  # macroblocks of a frame
P, B, I = range(3)
SOURCE = (pathlib.Path(__file__).parents[3] / "src/media/h264/entropy/cabac_tables.cpp").read_text()
chance = random.Random(1)


def table(name, width):
    body = re.search(name + r"\[.*?= (\{.*?\});", SOURCE, re.S)[1]
    numbers = [int(number) for number in re.findall(r"-?\d+", re.sub("//.*", "", body))]
    return [numbers[i:i + width] for i in range(0, len(numbers), width)]


STARTS, RANGE_LPS, (NEXT_LPS,) = table("kH264CabacStart", 2), table("kRangeLps", 4), table("kNextLps", 64)
SIGNIFICANCE_8X8, (LAST_8X8,) = table("kH264Significance8x8", 63), table("kH264Last8x8", 63)
# By kind of block: levels, first contexts of significance and "last" (frame, field), of sizes.
KINDS = [(16, (105, 277), (166, 338), 227), (15, (120, 292), (181, 353), 237), (16, (134, 306), (195, 367), 247),
         (4, (149, 321), (210, 382), 257), (15, (152, 324), (213, 385), 266), (64, (402, 436), (417, 451), 426)]
LUMA_DC, LUMA_AC, LUMA_4X4, CHROMA_DC, CHROMA_AC, LUMA_8X8 = range(6)


def below(count):
    return int(chance.random() * count)


class Coder:
    """The arithmetic encoder; `low` keeps all bits, so carries need no care."""

    def __init__(self, starts, qp):
        states = [min(max((slope * qp >> 4) + offset, 1), 126) for slope, offset in STARTS[starts * 460:][:460]]
        self.states = [(63 - state, 0) if state < 64 else (state - 64, 1) for state in states]
        self.low, self.range, self.length = 0, 510, 9

    def normalise(self):
        while self.range < 256:
            self.low, self.range, self.length = self.low * 2, self.range * 2, self.length + 1

    def put(self, context, value):
        state, likely = self.states[context]
        part = RANGE_LPS[state][self.range >> 6 & 3]
        self.range -= part
        if bool(value) == likely:
            self.states[context] = min(state + 1, 62), likely
        else:
            self.low, self.range = self.low + self.range, part
            self.states[context] = NEXT_LPS[state], likely ^ (state == 0)
        self.normalise()
        return value

    def bins(self, *pairs):
        for context, value in pairs:
            self.put(context, value)

    def unary(self, value, contexts, most=None):
        for i in range(value + (value != most)):
            self.put(contexts[min(i, len(contexts) - 1)], i < value)

    def bypass(self, value):
        self.low, self.length = self.low * 2 + value * self.range, self.length + 1

    def exponential(self, value, order):
        while value >= 1 << order:
            self.bypass(1)
            value, order = value - (1 << order), order + 1
        self.bypass(0)
        for i in reversed(range(order)):
            self.bypass(value >> i & 1)

    def go_on(self):
        self.range -= 2
        self.normalise()

    def end(self):
        return format(self.low + self.range - 2 | 1, f"0{self.length}b")


class Slice:
    """What contexts ask of neighbours is noted by name and place: of macroblocks, 8x8 or 4x4 blocks."""

    def __init__(self, header, references):
        self.type, self.field, self.references = header["type"], header["field"], references
        self.coder = Coder(0 if self.type == I else 1 + header["cinit"], 14 + header["qpd"])
        self.notes, self.qp_step = {}, 0

    def data(self):
        for address in range(WIDTH * HEIGHT >> self.field):
            if address:
                self.coder.go_on()
            self.y, self.x = divmod(address, WIDTH)
            self.macroblock()
        return self.coder.end()

    def around(self, name, x, y, outside=0, otherwise=0):
        return [outside if min(at) < 0 else self.notes.get((name, *at), otherwise) for at in ((x - 1, y), (x, y - 1))]

    def flag(self, name, first, value, inverted=False):
        """A bin whose context counts the macroblocks to the left and above that said the same."""
        self.coder.put(first + sum(self.around(name, self.x, self.y)), value)
        self.notes[name, self.x, self.y] = value != inverted
        return value

    def macroblock(self):
        last_step, self.qp_step = self.qp_step, 0
        if self.type != I and self.flag("not skipped", 11 if self.type == P else 24, below(5) == 0, inverted=True):
            return
        self.intra = self.type == I or below(6) == 0
        whole = self.intra and below(3) == 0
        luma, chroma = 15 * below(2) if whole else below(16), below(3)
        large = not whole and (self.intra or luma) and below(2)
        if self.intra:
            self.intra_type(whole, large, luma, chroma)
        else:
            self.inter_type()
        self.pattern(luma, chroma, self.coder.put if not whole else lambda context, value: value)
        if luma and not self.intra:
            self.flag("large", 399, large)
        if whole or luma or chroma:
            self.qp_step = below(3)
            self.coder.unary(self.qp_step, (60 + bool(last_step), 62, 63))
            self.residual(whole, large, luma, chroma)

    def intra_type(self, whole, large, luma, chroma):
        """All modes are DC, which needs no neighbours."""
        coder = self.coder
        if self.type == I:
            self.flag("whole", 3, whole)
            contexts = 6, 7, 8, 9, 10
        else:
            if self.type == B:
                self.flag("not direct", 27, True)
            coder.bins(*[(14, 1)] if self.type == P else zip((30, 31, 32, 32, 32), (1, 1, 1, 0, 1)))
            first = 17 if self.type == P else 32
            coder.put(first, whole)
            contexts = [first + step for step in (1, 2, 2, 3, 3)]
        if whole:
            coder.go_on()
            coder.put(contexts[0], luma)
            coder.unary(chroma, contexts[1:3], 2)
            coder.bins((contexts[3], 1), (contexts[4], 0))
        else:
            self.flag("large", 399, large)
            coder.bins(*[(68, 1)] * (4 if large else 16))
        coder.put(64, 0)

    def inter_type(self):
        """Partitions are their 8x8 blocks and a bit for each list that they use."""
        coder, shape = self.coder, below(4)
        blocks = [[(0, 1, 2, 3)], [(0, 1), (2, 3)], [(0, 2), (1, 3)], [(0,), (1,), (2,), (3,)]][shape]
        if self.type == P:
            coder.bins((14, 0), (15, shape in (1, 2)), (17, shape == 1) if shape in (1, 2) else (16, shape))
            coder.bins(*[(21, 1)] * 4 * (shape == 3))
            return self.motion([(part, 1) for part in blocks])
        if not self.flag("not direct", 27, below(5) > 0):
            return
        if shape < 3:
            lists = 1 + below(3)
            coder.bins(*zip((30, 31, 32, 32, 32), (1, 0, 0, 0, 0)) if lists == 3 else ((30, 0), (32, lists == 2)))
            return self.motion([((0, 1, 2, 3), lists)])
        coder.bins(*zip((30, 31, 32, 32, 32), [1] * 5))
        partitions = [(part, below(4)) for part in blocks]
        for _, lists in partitions:
            if coder.put(36, lists):
                coder.bins(*((37, 1), (38, 0), (39, 0), (39, 0)) if lists == 3 else ((37, 0), (39, lists == 2)))
        self.motion(partitions)

    def motion(self, partitions):
        used = [(side, [(self.x * 2 + block % 2, self.y * 2 + block // 2) for block in blocks])
                for side in (0, 1) for blocks, lists in partitions if lists >> side & 1]
        for side, places in used if self.references > 1 else []:
            index, (left, top) = below(self.references), self.around(("index", side), *places[0])
            self.coder.unary(index, (54 + bool(left) + 2 * bool(top), 58, 59))
            self.notes.update({(("index", side), *at): index for at in places})
        for side, places in used:
            for first in 40, 47:
                size, near = below((2, 5, 30)[below(3)]), sum(self.around((first, side), *places[0]))
                self.coder.unary(min(size, 9), [first + (near > 2) + (near > 32), *range(first + 3, first + 7)], 9)
                if size >= 9:
                    self.coder.exponential(size - 9, 3)
                if size:
                    self.coder.bypass(below(2))
                self.notes.update({((first, side), *at): size for at in places})

    def pattern(self, luma, chroma, put):
        for block in range(4):
            at = self.x * 2 + block % 2, self.y * 2 + block // 2
            left, top = self.around("luma", *at, outside=1)
            self.notes["luma", *at] = put(73 + (not left) + 2 * (not top), luma >> block & 1)
        left, top = self.around("chroma", self.x, self.y)
        self.notes["chroma", self.x, self.y] = chroma
        if put(77 + bool(left) + 2 * bool(top), chroma):
            put(81 + (left == 2) + 2 * (top == 2), chroma == 2)

    def residual(self, whole, large, luma, chroma):
        if whole:
            self.block(LUMA_DC, "Y DC", self.x, self.y)
        for block in (block for block in range(4) if luma >> block & 1):
            places = [(self.x * 4 + block % 2 * 2 + i % 2, self.y * 4 + block // 2 * 2 + i // 2) for i in range(4)]
            if large:
                self.levels(LUMA_8X8)
                self.notes.update({("Y", *at): 1 for at in places})
            for at in places if not large else []:
                self.block(LUMA_AC if whole else LUMA_4X4, "Y", *at)
        for plane in ("Cb DC", "Cr DC") if chroma else []:
            self.block(CHROMA_DC, plane, self.x, self.y)
        for plane in ("Cb", "Cr") if chroma == 2 else []:
            for i in range(4):
                self.block(CHROMA_AC, plane, self.x * 2 + i % 2, self.y * 2 + i // 2)

    def block(self, kind, plane, x, y):
        left, top = self.around(plane, x, y, outside=self.intra)
        self.notes[plane, x, y] = self.coder.put(85 + 4 * kind + left + 2 * top, below(3) == 0)
        if self.notes[plane, x, y]:
            self.levels(kind)

    def levels(self, kind):
        coder, (capacity, significant, last, sizes) = self.coder, KINDS[kind]
        places = {below(capacity) for _ in range(1 + below(6))}
        for i in range(min(max(places) + 1, capacity - 1)):
            steps = (SIGNIFICANCE_8X8[self.field][i], LAST_8X8[i]) if kind == LUMA_8X8 else (i, i)
            if coder.put(significant[self.field] + steps[0], i in places):
                coder.put(last[self.field] + steps[1], i == max(places))
        ones = larger = 0
        for _ in places:
            size = below((1, 1, 3, 3, 3, 18)[below(6)])  # less one
            contexts = 0 if larger else min(1 + ones, 4), 5 + min(larger, 3 if kind == CHROMA_DC else 4)
            coder.unary(min(size, 14), [sizes + context for context in contexts], 14)
            if size >= 14:
                coder.exponential(size - 14, 0)
            coder.bypass(below(2))
            ones, larger = ones + (not size), larger + bool(size)


def unit(header_byte, syntax, *sets, tail):
    bits = IO()
    syntax(bits, *sets)
    return nal(header_byte, bits.w + tail(bits.w))


def stream():
    sequence = dict(prof=100, cons=0, lev=30, id=0, cfi=1, bdl=0, bdc=0, byp=0, scal=0, lfn=0, poct=0, lpoc=4, nref=3,
                    gaps=0, w=WIDTH - 1, h=HEIGHT // 2 - 1, fmo=0, mbaff=0, d8=1)
    picture = dict(id=0, sps=0, cabac=1, bfpo=1, nsg=0, r0=0, r1=0, wp=0, wb=2, qp=-12, qs=0, cqo=0, dbc=1, cip=0, red=0)
    yield unit(0x67, sps, sequence, tail=lambda _: "001")  # no cropping, no VUI
    yield unit(0x68, pps, picture, tail=lambda _: "10" + "00100" + "1")  # 8x8 transform, Cr offset 2
    for number in range(PICTURES):  # I P B P B ...
        is_b, field = number and number % 2 == 0, int(number % 5 != 3 or not number)
        shown, stored = number + (number and (-1 if is_b else 1)), (number + 2) // 2 if number else 0
        for bottom in range(1 + field):
            kind = B if is_b else P if number or bottom else I
            references = max(min(stored, 2) << field, 1)
            header = dict(first=0, type=kind, pps=0, fn=stored % 16, field=field, bot=bottom, nut=5 if kind == I else 1,
                          nri=int(not is_b), idr=0, poc=2 * shown + bottom, dpb=1, direct=number // 2 % 2, ovr=1,
                          n0=references - 1, n1=references - 1, mod0=0, mod1=0, noout=0, ltr=0, adapt=0,
                          cinit=(number + bottom) % 3, qpd=below(8), dbf=0, dba=6, dbb=6)
            data = Slice(header, references).data()
            yield unit(header["nri"] << 5 | header["nut"], slh, header, sequence, picture,
                       tail=lambda bits: "1" * (-len(bits) % 8) + data)


sys.stdout.buffer.write(b"".join(stream()))
