#!/usr/bin/env python3
"""damage.py RUNG [first seed] [count]: damages programs of the project (words removed, doubled and
swapped, lines cut, bytes changed) and checks them. The compiler must answer with errors, or accept
them: it never crashes and never hangs. What fails stays in the temporary folder."""

import glob
import os
import random
import re
import sys
from functools import partial

from programs import Generator
from writer import check_seeds, run, save

ROOT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "../..")


def damage(text, choice):
    for _ in range(choice.randrange(1, 6)):
        form = choice.randrange(8)
        if form == 0:
            data = bytearray(text.encode())
            for _ in range(choice.randrange(1, 4)):
                data[choice.randrange(len(data))] = choice.randrange(256)
            text = data.decode("latin-1") if choice.random() < 0.3 else data.decode(errors="replace")
        elif form == 1:
            lines = text.split("\n")
            at = choice.randrange(len(lines))
            lines[at] = choice.choice([lines[at][: choice.randrange(len(lines[at]) + 1)], "", "    " + lines[at], lines[at][4:]])
            text = "\n".join(lines)
        elif form == 2:
            lines = text.split("\n")
            a, b = choice.randrange(len(lines)), choice.randrange(len(lines))
            lines[a], lines[b] = lines[b], lines[a]
            text = "\n".join(lines)
        else:
            words = re.findall(r"\w+|\s+|[^\w\s]", text)
            a, b = choice.randrange(len(words)), choice.randrange(len(words))
            if form == 3:
                del words[a]
            elif form == 4:
                words.insert(a, words[a])
            elif form == 5:
                words[a], words[b] = words[b], words[a]
            else:
                words[a] = words[b]
            text = "".join(words)
        if not text:
            return "\n"
    return text


def is_answered(rung, sources, seed, folder):
    choice = random.Random(seed)
    if choice.random() < 0.3:
        text = Generator(seed).program()
    else:
        with open(choice.choice(sources), encoding="utf-8", errors="replace") as file:
            text = file.read() or "\n"
    path = save(folder, damage(text, choice))
    code, _, errors = run(rung, "check", path, seconds=60)
    if code not in (0, 1):
        print(f"{path}: {code} {errors[-200:]}", flush=True)
    return code in (0, 1)


if __name__ == "__main__":
    sources = sorted(glob.glob(ROOT + "/examples/**/*.rg", recursive=True) + glob.glob(ROOT + "/tests/**/*.rg", recursive=True))
    sys.exit(check_seeds(partial(is_answered, sys.argv[1], sources), 100, sys.argv[2:]))
