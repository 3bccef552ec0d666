#!/usr/bin/env python3
"""damage.py RUNG [first seed] [count]: damages programs of the project (words removed, doubled and
swapped, lines cut, bytes changed) and checks them. The compiler must answer with errors, or accept
them: it never crashes and never hangs. What fails stays in the temporary folder."""

import glob
import os
import random
import re
import subprocess
import sys
import tempfile

sys.dont_write_bytecode = True
from programs import Generator  # noqa: E402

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


def main():
    rung = os.path.abspath(sys.argv[1])
    first = int(sys.argv[2]) if len(sys.argv) > 2 else 0
    count = int(sys.argv[3]) if len(sys.argv) > 3 else 100
    sources = sorted(glob.glob(ROOT + "/examples/**/*.rg", recursive=True) + glob.glob(ROOT + "/tests/**/*.rg", recursive=True))
    faults = 0
    for seed in range(first, first + count):
        choice = random.Random(seed)
        if choice.random() < 0.3:
            text = Generator(seed).program()
        else:
            with open(choice.choice(sources), encoding="utf-8", errors="replace") as file:
                text = file.read() or "\n"
        folder = tempfile.mkdtemp()
        path = os.path.join(folder, "main.rg")
        with open(path, "w", encoding="utf-8") as file:
            file.write(damage(text, choice))
        try:
            done = subprocess.run([rung, "check", path], stdin=subprocess.DEVNULL, capture_output=True, timeout=60)
            code, report = done.returncode, done.stderr.decode(errors="replace")
        except subprocess.TimeoutExpired:
            code, report = "no end", ""
        if code in (0, 1):
            os.remove(path)
            os.rmdir(folder)
        else:
            faults += 1
            print(f"seed {seed}: {path}: {code} {report[-200:]}", flush=True)
    print(f"{count} damaged programs, {faults} faults")
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
