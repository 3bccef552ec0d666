"""What the scripts in this folder have in common: writing a program, running it, and going through the seeds."""

import os
import random
import shutil
import subprocess
import sys
import tempfile
from functools import partial

OPTIONS = {"vm": ["--vm"], "native": [], "optimised": ["--optimize"]}


def quoted(text):
    """A text of the program, for f-strings, which cannot have their own quotes inside."""
    return f'"{text}"'


class Writer:
    """Writes a program line by line. The same seed gives the same program."""

    def __init__(self, seed):
        self.random, self.lines, self.serial = random.Random(seed), [], 0

    def pick(self, *items):
        return self.random.choice(items)

    def chance(self, share):
        return self.random.random() < share

    def fresh(self, prefix):
        """A name that nothing else has."""
        self.serial += 1
        return f"{prefix}{self.serial}"

    def line(self, depth, *texts):
        self.lines += ["    " * depth + text for text in texts]

    def program(self):
        self.write()
        return "\n".join(self.lines) + "\n"


def run(*words, seconds=120):
    """The exit code, the output and the errors of a command."""
    try:
        done = subprocess.run(words, stdin=subprocess.DEVNULL, capture_output=True, timeout=seconds)
    except subprocess.TimeoutExpired:
        return "no end", b"", ""
    return done.returncode, done.stdout, done.stderr.decode(errors="replace")


def check_seeds(check, count, arguments):
    """Calls `check(seed, folder)` for `count` seeds, or those that the arguments (the first seed, their number) name.
    It tells whether all is well; otherwise the folder stays. Returns the exit code of the script."""
    first, count = [int(text) for text in arguments[:2] + ["0", str(count)][len(arguments):]]
    faults = 0
    for seed in range(first, first + count):
        folder = tempfile.mkdtemp(prefix=f"rung-random-{seed}-")
        if check(seed, folder):
            shutil.rmtree(folder)
        else:
            faults += 1
    print(f"{count} programs, {faults} faults", flush=True)
    return 1 if faults else 0


def save(folder, text):
    path = os.path.join(folder, "main.rg")
    with open(path, "w", encoding="utf-8") as file:
        file.write(text)
    return path


def is_same(roads, rung, writer, path):
    """Whether a program does the same on all roads."""
    results = {road: run(rung, "run", *OPTIONS[road], path) for road in roads}
    code, output, errors = results[roads[0]]
    if code != 0 and "error: " in errors:
        print(f"{path}: refused\n  " + next(line for line in errors.split("\n") if "error: " in line))
        return False
    differs = any(result[:2] != (code, output) or "internal error" in result[2] for result in results.values())
    if differs or code not in (0, 101):
        print(f"{path}: {', '.join(f'{road} {results[road][0]}' for road in roads)}")
        return False
    return True


def main(kind, check=None):
    """Checks the programs of a kind of writer; see `programs.py`. `check(rung, writer, path)` stands in for `is_same`."""
    rung, arguments = sys.argv[1], sys.argv[2:]
    if rung == "-":
        return print(kind(int((arguments + ["0"])[0])).program())
    check = check or partial(is_same, arguments[2:] or list(OPTIONS))

    def check_seed(seed, folder):
        writer = kind(seed)
        return check(rung, writer, save(folder, writer.program()))

    return check_seeds(check_seed, 10, arguments)
