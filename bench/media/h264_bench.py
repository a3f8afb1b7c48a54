#!/usr/bin/env python3
"""Prints the time that 1080p streams take here and in ffmpeg's decoder, and the ratio.

    bench/media/h264_bench.py BUILD_FOLDER [STREAM ...]

The streams are made with x264 and ffmpeg on the first run and stay in BUILD_FOLDER/h264_streams.
"""
import pathlib, re, statistics, subprocess, sys

sys.path.append(str(pathlib.Path(__file__).parents[1]))
from ratio import print_ratio

RUNS, THREADS = 3, (1, 8)
PICTURES, ROUNDS, RATE = 60, 2, 30
KIT = pathlib.Path(__file__).parents[2] / "tests/media/h264/h264kit.py"
SOURCES = {
    # A texture that moves as a whole and fades.
    "pan": ["python3", KIT, "src", "1920", "1080", str(PICTURES)],
    # Flat areas and fine detail, each part with its own motion.
    "zoom": ["ffmpeg", "-v", "error", "-f", "lavfi", "-i", "mandelbrot=s=960x540:maxiter=200:start_scale=0.3:end_pts=90",
             "-vf", "scale=1920:1080,noise=alls=4:allf=t", "-frames:v", str(PICTURES), "-pix_fmt", "yuv420p",
             "-f", "rawvideo", "-"],
}
STREAMS = {  # source, options of the encoder; so short a clip meets its bit rate only roughly
    "high-low": ("zoom", "--bitrate 2000"),
    "high-mid": ("zoom", "--bitrate 8000"),
    "high-top": ("zoom", "--bitrate 25000"),
    "high-pan": ("pan", "--crf 23"),
    "base-low": ("zoom", "--profile baseline --bitrate 2000"),
    "base-top": ("zoom", "--profile baseline --bitrate 12000"),
    "cavlc-pan": ("pan", "--no-cabac --crf 23"),
    "mbaff-mid": ("zoom", "--tff --bitrate 8000"),
}


def made(folder, name):
    source, options = STREAMS[name]
    stream, pictures = folder / f"{name}.264", folder / f"{source}.yuv"
    if not stream.exists():
        if not pictures.exists():
            pictures.write_bytes(subprocess.check_output(SOURCES[source]))
        coded = subprocess.check_output(["x264", "--quiet", "--no-progress", "--input-res", "1920x1080", "--fps", str(RATE),
                                         *options.split(), "-o", "-", pictures], stderr=subprocess.DEVNULL)
        stream.write_bytes(coded * ROUNDS)
    return stream


def milliseconds(command):
    """Processor and elapsed time. Both programs time their decoding themselves, without their start."""
    out = subprocess.run(command, check=True, capture_output=True, text=True)
    user, system, elapsed = map(float, re.search(r"utime=(\S+)s stime=(\S+)s rtime=(\S+)s", out.stdout + out.stderr).groups())
    return (user + system) * 1000, elapsed * 1000


def main(build, names):
    folder = build / "h264_streams"
    folder.mkdir(exist_ok=True)
    streams = [made(folder, name) for name in names]
    for pictures in folder.glob("*.yuv"):
        pictures.unlink()
    for stream in streams:
        megabits = stream.stat().st_size * 8e-6 * RATE / (PICTURES * ROUNDS)
        for threads in THREADS:
            commands = ([build / "bench/media/h264_bench", stream, str(threads)],
                        ["ffmpeg", "-nostdin", "-nostats", "-benchmark", "-threads", str(threads), "-i", stream, "-f", "null", "-"])
            runs = [[milliseconds(command) for command in commands] for _ in range(RUNS)]
            here, there = ([statistics.median(times) for times in zip(*side)] for side in zip(*runs))
            for kind, ours, theirs in zip(("processor", "elapsed"), here, there):
                print_ratio(f"{stream.stem}, {threads} threads, {kind} ms, ffmpeg", ours, theirs, 1.3)


main(pathlib.Path(sys.argv[1]), sys.argv[2:] or STREAMS)
