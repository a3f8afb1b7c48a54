#!/usr/bin/env python3
"""seeds.py FOLDER: values of random_values.py as inputs of amf_fuzz, and a few kinds that it does not make."""
import os
import random
import sys

here = os.path.dirname(os.path.abspath(__file__))
sys.path.append(here + "/..")
from random_values import Machine2Writer, make  # noqa: E402

OTHERS = ["11050106036106030a0b01010a020401", "100501032a04010602", "0d0500000000010000000200", "0f030000000000000000",
          "0a07035001020a000003656e64", "0b073c612f3e", "07073c612f3e", "0a23054974036103620401040109000101"]
rng = random.Random(1)
inputs = [b"\1" + bytes.fromhex(text) for text in OTHERS]
for number in range(200):
    encoding = rng.choice((0, 3))
    value, _ = make(rng, encoding)
    data = Machine2Writer(encoding).value(value)
    inputs += [bytes([kind]) + data for kind in ((0, 2) if encoding == 0 else (1,))]
for number, data in enumerate(inputs):
    with open("%s/%d" % (sys.argv[1], number), "wb") as file:
        file.write(data)
