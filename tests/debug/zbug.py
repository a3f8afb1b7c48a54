"""Remote debugger: a program for the terminal, whose "help" explains it, and a library for tests.
   d = Debugger(); start the player; d.wait("stop"); d.send("over"); print(d.wait("stop"))"""
import contextlib, json, select, socket, struct, time
# name kind fields. u i h b d s: u32 i32 u16 u8 f64 text; L line and file; n( ): u32 count, h( ): u16 count;
# v: value of message 28; M: member record; *: all that is left
MESSAGES = """menu 0 uu property 1 ihs bye 2 - object 3 i gone 4 i trace 5 s noTarget 6 s depth 7 - badWith 8 - chain 9 -
text 10 ishus deleted 11 is attribute 12 ss clip 13 is file 14 uussu filesDone 15 - stop 16 Lis resumed 17 - target 18 i
breakpoints 19 n(L) movie 20 uu fileGone 21 u breakpointsGone 22 n(L) wrongIdentity 23 - loadFailed 24 s frame 25 -
version 26 ub stack 27 Ln(Lis) value 28 ishuv squelch 29 u members 30 *M locals 31 F option 32 ss watch 33 hhhhhhs
movieBytes 34 * debugBytes 35 * thrown 36 usb* slow 39 - state 40 hhiii none 41 hhuu movies 42 h(R) pool 43 hn(M)
console 44 s functions 45 un(uuus) flag46 46 u profiler 47 u profile 48 u* frameTimes 49 u content 50 u heap 51 u
render 52 u called 54 *M watch2 55 hhhhhis caught 56 b operator 57 u*M""".split()
COMMANDS = """zoomIn 0 - zoomOut 1 - full 2 - all 3 - quality 4 s play 5 - loop 6 - rewind 7 - forward 8 - back 9 - print 10 -
set 11 usss setProperty 12 uhss exit 13 - focus 14 u continue 15 - pause 16 - break 17 uL clear 18 uL clearAll 19 -
over 20 - into 21 - out 22 - next 23 - squelch 24 u dump 25 us dumpFlags 25 usu locals 26 u option 27 s setOption 28 ss
watch 29 hshh unwatch 30 hs stepContinue 31 - movieBytes 32 h debugBytes 33 h dumpDeep 34 us state 35 - movies 38 hh
pool 39 h functions 40 uu profile 42 u frameTimes 43 u bye 44 - content 45 u heap 46 u render 47 u watch2 49 ushh
caught 51 b operator 52 ubssss""".split()
NAMES = {int(k): (n, f) for n, k, f in zip(*[iter(MESSAGES)] * 3)}
CODES = {n: (int(k), f) for n, k, f in zip(*[iter(COMMANDS)] * 3)}
SIZES = dict(u="I", i="i", h="H", b="B", d="d")

class Reader:
    def __init__(self, data): self.data, self.at = data, 0
    def field(self, c):
        if c in SIZES:
            value, = struct.unpack_from("<" + SIZES[c], self.data, self.at)
            self.at += struct.calcsize("<" + SIZES[c])
        elif c == "s":
            end = self.data.index(0, self.at)
            value, self.at = self.data[self.at:end].decode(errors="replace"), end + 1
        elif c == "L": word = self.field("u"); value = f"{word & 65535}:{word >> 16}"
        elif c == "*": value, self.at = self.data[self.at:], len(self.data)
        elif c == "v": value = self.fields({0: "d", 1: "b", 3: "i", 4: "i"}.get(self.kind, ""))
        elif c == "M":
            parent, name, self.kind, flags = self.fields("ishu")
            if self.kind in (3, 4, 18): value = self.fields("i"); value += self.fields("uhhs") if value != [-1] else []
            else: value = self.fields({0: "s", 1: "b", 2: "s"}.get(self.kind, ""))
            value = [parent, name, self.kind, hex(flags), *value]
        elif c == "F": value = self.fields("i"); value += self.fields("u*M") if value != [-1] else []
        elif c == "R": value = self.fields("ui"); value += self.fields("bbhuuuuuusssn(iu)") if value[1] else []
        return value
    def fields(self, form):
        out, i = [], 0
        while i < len(form):
            if form[i:i + 2] == "*M":
                while self.at < len(self.data): out.append(self.field("M"))
                i += 1
            elif form[i + 1:i + 2] == "(":
                end = form.index(")", i)
                out.append([self.fields(form[i + 2:end]) for _ in range(self.field({"n": "u", "h": "h"}[form[i]]))])
                i = end
            elif form[i] != "-":
                out.append(self.field(form[i]))
                if form[:i + 1] == "ish": self.kind = out[-1]
            i += 1
        return out

class Debugger:
    def __init__(self, port=7935):
        self.listener, self.socket, self.data, self.log = socket.create_server(("127.0.0.1", port)), None, b"", []
    def receive(self, seconds=5):
        """The next message as [name, field...], or None after that time or when the player has gone."""
        while len(self.data) < 8 or len(self.data) < 8 + struct.unpack_from("<I", self.data)[0]:
            source = self.socket or self.listener
            if not select.select([source], [], [], seconds)[0]: return None
            if not self.socket: self.socket = self.listener.accept()[0]; continue
            try: more = self.socket.recv(1 << 20)
            except ConnectionError: more = b""  # it has ended without reading what was sent
            if not more: self.socket, self.data = None, b""; return None
            self.data += more
        size, kind = struct.unpack_from("<II", self.data)
        name, form = NAMES.get(kind, (f"?{kind}", "*"))
        reader = Reader(self.data[8:8 + size])
        self.data = self.data[8 + size:]
        self.log.append([name, *reader.fields(form)])
        assert reader.at == size, f"message {kind}: {size} bytes, {reader.at} read: {self.log[-1]}"
        return self.log[-1]
    def wait(self, name, seconds=100):
        """Reads on to a message of that name; the player plays a frame for each "frame" that is answered."""
        while message := self.receive(seconds):
            if message[0] == name: return message
            if message[0] == "frame": self.send("next")
    def send(self, name, *values):
        kind, form = CODES[name]
        body = b""
        for c, value in zip(form, values):
            if c == "s": body += str(value).encode() + b"\0"
            elif c == "L": file, line = str(value).split(":"); body += struct.pack("<HH", int(file), int(line))
            else: body += struct.pack("<" + SIZES[c], int(value))
        with contextlib.suppress(ConnectionError):  # receive() tells that the player has gone
            self.socket.sendall(struct.pack("<II", len(body), kind) + body)

class Console:
    """What a person types and reads. The player waits after each frame: while a movie plays, this answers."""
    HELP = """continue              plays on until a breakpoint, an error (in OD2 also a caught one) or Ctrl+C
over, into, out       runs the next line; into the function that it calls; to the end of this function
break ball.od2:12     stops before that line is run
clear ball.od2:12     no longer does
locals [0]            shows the variables of the function that has stopped; 1 is its caller
print NAME            shows a value, such as _root.ball or this.x
set NAME TYPE VALUE   changes a variable; TYPE is number, string, boolean, undefined or null
files                 lists the files of the movie
all                   shows every message of the player from now on, or no longer
quit                  lets the movie play on by itself
Lines that are pasted together, or come from a file, each wait until the movie does.
Every other command of the protocol is sent as it stands, with its numbers: see COMMANDS in this file."""
    TOLD = dict(noTarget="There is no such clip:", depth="Functions call each other too deeply.", slow="A script has run too long.",
                badWith="\"with\" has no object.", chain="The prototypes of an object form a circle.", loadFailed="This cannot be loaded:",
                console="", trace="", thrown="An error is thrown.", wrongIdentity="The movie is not the one that the .zmx file describes.")

    STEPS = ("over", "into", "out", "stepContinue")
    TOGETHER = 0.1  # seconds at most between lines that nobody types one by one
    MOST_KEPT = 1000

    def __init__(self):
        self.debugger, self.playing, self.all, self.files = Debugger(), False, False, {}
        self.hasClips, self.atLine = False, False  # the movie is in OD1 or OD2; it has stopped in a script
        self.keys = open(0, "rb", buffering=0)  # so that lines which come together wait where select() sees them
        self.kept = []  # lines for the time when the movie waits
        self.typed, self.isFollowed = 0, False  # when the latest line came, and whether the next was there by then
        print("Waiting for a movie. \"help\" lists the commands.")

    def run(self):
        while True:
            try:
                source, waits = self.debugger.socket or self.debugger.listener, self.debugger.socket and not self.playing
                isFull = len(self.kept) >= self.MOST_KEPT or "" in self.kept[-1:]
                if isFull: self.typed = time.monotonic()  # the lines behind these belong to them
                ready = select.select([source] if isFull else [source, self.keys], [], [],
                                      0 if self.debugger.data or (waits and self.kept) else None)[0]
                if self.keys in ready:
                    if not self.take(self.keys.readline().decode(errors="replace")): return
                elif waits and self.kept:
                    if not self.type(self.kept.pop(0)): return
                else: self.hear(self.debugger.receive())
            except KeyboardInterrupt:
                if not self.playing: return
                self.playing, self.kept = False, []
                self.debugger.send("pause")
                print("\nStopping before the next line that is run.")

    def take(self, line):
        """Runs a line, or keeps it if it came together with one that has let the movie play. False: the end."""
        isTogether = self.isFollowed or time.monotonic() - self.typed < self.TOGETHER
        self.typed = time.monotonic()
        isKept = isTogether and (self.playing or self.kept)
        if isKept: self.kept.append(line)
        goesOn = isKept or self.type(line)
        self.isFollowed = select.select([self.keys], [], [], 0)[0]  # however long the line has taken
        return goesOn

    def hear(self, message):
        if not message:
            if self.files: print("The player has gone. Waiting for the next one.")
            self.files, self.playing, self.atLine, self.kept = {}, False, False, []
            return
        name, *fields = message
        if self.all: print(*message)
        if name == "file": self.files[fields[0]] = fields[2].rsplit("/")[-1].rsplit(";")[-1], fields[3].splitlines()
        elif name == "version":
            self.playing, self.hasClips = True, False
            self.debugger.send("setOption", "break_on_fault", "on")
        elif name == "clip": self.hasClips = True
        elif name == "fileGone": self.files.pop(fields[0], None)
        elif name == "frame": self.debugger.send("next")
        elif name == "resumed": self.playing, self.atLine = True, False
        elif name == "stop": self.stopped(fields[0])
        elif name == "filesDone":  # also for a movie that the playing one has loaded
            self.playing = not (self.files or self.hasClips)  # OD3 only waits, and has files, once its code is there
            print("The movie waits. Set breakpoints, then type \"continue\".")
        elif name in self.TOLD: print(*filter(None, [self.TOLD[name]]), *(field for field in fields if isinstance(field, str)))
        elif name in ("members", "called"): self.show(fields)

    def stopped(self, place):
        self.playing, self.atLine = False, True
        file, line = map(int, place.split(":"))
        name, source = self.files.get(file, ("?", []))
        print(f"{name}:{line}  {source[line - 1].strip() if 0 < line <= len(source) else ''}")

    def show(self, fields):
        """Member records, wherever they stand in a message, as NAME = VALUE."""
        for field in fields:
            if isinstance(field, list) and len(field) > 3 and isinstance(field[1], str): print(f"  {field[1]} = {self.text(*field[2:])}")
            elif isinstance(field, list): self.show(field)

    def text(self, kind, flags, *value):
        """Of a member's value. Texts stand in quotes: "5" is no 5, and "" neither null nor undefined."""
        if kind == 1: return ["false", "true"][value[0]]
        if kind == 2: return json.dumps(value[0], ensure_ascii=False)
        if kind in (5, 6): return ["null", "undefined"][kind - 5]
        return "(print it to ask its getter)" if int(flags, 16) & 0x80000 else " ".join(map(str, value[-1:]))

    def type(self, line):
        """False: the end."""
        words = line.split()
        if not line or words == ["quit"]: return False
        if not words: return True
        name, *values = words
        if name == "help": print(self.HELP)
        elif name == "files": print(*(f"  {name}" for name, _ in self.files.values()), sep="\n")
        elif name == "all": self.all = not self.all
        elif not self.debugger.socket and not self.keys.isatty(): self.kept.append(line)
        elif not self.debugger.socket: print("No movie is there yet.")
        else: self.command(name, values)
        return True

    def command(self, name, values):
        try:
            if name == "print": return self.show(self.members(*self.member(values[0]), 7))
            if name in ("break", "clear"):
                for place in self.locations(values[0]): self.debugger.send(name, 0, place)
                return
            if name == "locals": values = values or [0]
            elif name == "set": values = [*self.member(values[0]), values[1], " ".join(values[2:])]
            if name not in CODES: raise ValueError(f"There is no command \"{name}\".")
            wanted = CODES[name][1].replace("-", "")
            if len(values) != len(wanted): raise ValueError(f"\"{name}\" takes {len(wanted)} values.")
            if name == "locals": return self.show([frame[3:] for frame in self.ask(name, name, *values)])  # not the frame itself
            if name in self.STEPS and not self.atLine: raise ValueError("No script has stopped: a breakpoint or \"pause\" stops one.")
            self.debugger.send(name, *values)
            if name in ("continue", *self.STEPS): self.playing, self.atLine = True, False
        except (ValueError, IndexError, struct.error) as fault:
            print(fault if isinstance(fault, ValueError) and str(fault)[-1:] == "." else "That does not fit.", "Try \"help\".")

    def member(self, path):
        """For this.ball.x the number of the object this.ball, and x: only OD1 and OD2 know paths."""
        *holders, name = path.split(".")
        number = 0
        for holder in holders:
            record = self.members(number, holder, 1)[0]
            if len(record) < 6: raise ValueError(f"\"{holder}\" is no object.")
            number = record[4] & 0xFFFFFFFF  # _global has a negative one
        return [number, name]

    def members(self, number, name, flags):
        """The record of an object's member, and those of what it holds."""
        found = self.ask("dumpFlags", "members", number, name, flags)
        if not found: raise ValueError(f"There is no \"{name}\"{' while the movie plays' * self.playing}.")
        return found

    def ask(self, command, answer, *values):
        """Waits for the answer: the next one may look the same."""
        self.debugger.send(command, *values)
        while (message := self.debugger.receive()) and message[0] != answer: self.hear(message)
        if not self.debugger.socket: self.hear(None)
        return message[1:] if message else []

    def locations(self, text):
        """Movies that are loaded twice, or made of one text, have files of the same name."""
        file, _, line = text.rpartition(":")
        found = [f"{number}:{int(line)}" for number, (name, _) in self.files.items() if file in (name, str(number))]
        if not found: raise ValueError(f"There is no file \"{file}\".")
        return found

if __name__ == "__main__":
    Console().run()
