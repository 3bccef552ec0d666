#!/usr/bin/env python3
"""features.py, used as `programs.py`: writes programs that use one thing of the language each, or few. The compiler
must not rely on what only others bring along from the library."""

import sys

from writer import Writer, main

# The fields of a record, and behind the empty line what its function does with the number n.
FEATURES = """xs = [int]

for i in range(n):
    self.xs.push(i)
return length(self.xs)
===
xs = [float]

while length(self.xs) < 5:
    self.xs.push(float(n))
return length(self.xs)
===
xs = [5, 3, 4]

while length(self.xs) > 0:
    n += self.xs.pop()
return n
===
xs = [int]

for x in self.xs:
    n += x
return n
===
xs = [5, 3, 4]

self.xs.sort()
return self.xs[0] + n
===
xs = [3, 1, 2]

best = 0
for i in range(1, length(self.xs)):
    if self.xs[i] < self.xs[best]:
        best = i
return best + n
===
xs = [int]

self.xs.push(n)
i = length(self.xs) - 1
while i > 0 and self.xs[(i - 1) / 2] > self.xs[i]:
    self.xs[i], self.xs[(i - 1) / 2] = self.xs[(i - 1) / 2], self.xs[i]
    i = (i - 1) / 2
return self.xs[0]
===
rows = [[int]]

for row in range(length(self.rows)):
    for column in range(length(self.rows[row])):
        n += self.rows[row][column]
return n
===
names = [string]

self.names.push("a")
self.names.reverse()
return length(self.names) + n
===
made = [u8]

for _ in range(n + 5):
    self.made.push(u8(0))
return length(self.made)
===
word = ""

for _ in range(n):
    self.word += "yz"
return length(self.word)
===
word = "q"

if self.word == "ab":
    return n
self.word = ""
self.word += "ab"
return 2
===
word = "banana"

found = 0
for letter in self.word:
    if letter == char("a"):
        found += n
return found
===
word = "banana"

text = ""
for letter in self.word:
    text += f"{letter}"
self.word = text
return length(text) + n
===
word = "abc"

return int(self.word[n % 3])
===
map = [int: int]

self.map[n] = 3
return self.map.get(1).or_default(5)
===
map = [string: int]

self.map["a"] = n
if "a" in self.map:
    self.map.remove("a")
return length(self.map)
===
map = [string: string]

for key, value in self.map.entries():
    n += length(key) + length(value)
return n
===
map = [(int, int): int]

return self.map.get((n, n)).or_default(n)
===
maybe = null(int)

return self.maybe.or_default(4) + n
===
squares = [0; 9]

for i in range(9):
    self.squares[i] = i * n
return self.squares[n & 7]
===
a = 0.5
b = 1.5

self.a, self.b = self.b * 2.0 + 1.0, self.a * 2.0 + 1.0
return int(self.a) + n
===
angle = 0.5

return int(sin(self.angle) * 10.0) + n
===
angle = 0.5

return int(sin(self.angle) * 10.0 + cos(self.angle) * 10.0) + n
===
left = 4

if n < 1:
    return self.left
return n * self.run(n - 1)
===
left = 4

if n < 1:
    return self.left
return self.run(n - 1) + self.run(n - 2)
===
left = 4

return n // 3 + n % 7 + self.left / (n + 1)
===
left = 4

if n > 99:
    fail("too many")
return n - self.left
===
pipe = channel(int, 2)

self.pipe.send(n)
return self.pipe.receive()
===
left = 4

match n:
    case 0:
        return 5
    case 1, 2:
        return 6
return self.left""".split("\n===\n")


class FeatureWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.first = seed % len(FEATURES)  # some seeds in a row show each of them
        self.others = set(self.random.sample(range(len(FEATURES)), self.pick(0, 0, 0, 1, 2))) - {self.first}

    def record(self, name, feature):
        fields, statements = FEATURES[feature].split("\n\n")
        self.line(0, f"{name}:")
        self.line(1, *fields.split("\n"), "run(n=int) -> int:")
        self.line(2, *statements.split("\n"))

    def write(self):
        for feature in self.others:
            self.record(f"Other{feature}", feature)
        self.record("Main", self.first)
        self.line(1, "init(args=[string]):")
        self.line(2, "print(self.run(length(args)), self.run(3))")
        for feature in self.others:
            self.line(2, f"other{feature} = Other{feature}()")
            self.line(2, f"print(other{feature}.run(length(args)), other{feature}.run(3))")


sys.exit(main(FeatureWriter))
