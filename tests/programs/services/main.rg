# The services of the standard modules that every system offers alike, without a shell.

from console import Console
from environment import Environment
from files import Files
from paths import Paths
from process import Process
from random import Random, SecureRandom
from time import Clock

Main:
    init(args=[string]):
        if length(args) > 0:
            self.answer(args)
            return
        temporary = Environment.variable("TMPDIR").or_default(Environment.variable("TEMP").or_default("/tmp"))
        directory = Paths.join(temporary, f"rung services {Clock.ticks()}")
        self.files(directory)
        self.other_volume(directory)
        self.long_paths(directory)
        self.process()
        self.clocks()
        print(Files.delete_tree(directory).value(), Files.is_directory(directory))

    files(directory=string):
        print(Files.create_directory(directory).value(), Files.create_directory(directory).value())
        path = Paths.join(directory, "nötes ✓.txt")
        print(Files.write_text(path, "eins\nzwei ü\n").value(), Files.append_text(path, "drei").value())
        print(Files.read_text(path).value(), Files.size(path).value(), length(Files.read_bytes(path).value().or_default([u8])))
        print(Files.create_new(path).value(), Files.is_file(path), Files.is_directory(path))
        now = int(Clock.now() * 1000.0)
        changed = Files.changed(path).value().or_default(0)
        print(changed > now - 3600000 and changed < now + 3600000)
        inner = Paths.join(directory, "inner")
        print(Files.create_directory(inner).value(), Files.move(path, Paths.join(inner, "b")).value())
        print(Files.create_new(Paths.join(inner, "a")).value(), Files.list(directory).value(), Files.list(inner).value())
        print(Files.move(Paths.join(inner, "a"), Paths.join(inner, "b")).succeeded(), Files.move(Paths.join(inner, "a"), Paths.join(inner, "b"), true).value())
        print(Files.delete(inner).succeeded(), Files.delete(Paths.join(inner, "b")).value(), Files.delete(inner).value(), Files.delete(inner).value())
        print(Files.read_text(path).error().ends_with("not found"), Files.read_text("").succeeded())

    # Longer than some systems take a path that is written in the usual way.
    long_paths(directory=string):
        inner = Paths.join(directory, "ways")
        made = true
        for i in range(12):
            made = made and Files.create_directory(inner).succeeded()
            inner += f"/./a directory with a long name {i}"
        path = Paths.join(directory, "ways/file")
        print(made, Files.create_directory(inner).value(), Files.write_text(inner + "/ü", "far").value(), Files.move(inner + "/ü", path).value())
        print(Files.read_text(path).value(), Files.move(path, inner + "/ö").succeeded(), Files.read_text(inner + "/.././a directory with a long name 11/ö").value(), Files.size(inner + "/ö").value())
        print(Files.list(inner).value(), Files.is_directory(inner), Files.delete(inner + "/ö").value(), Files.delete(inner).value())
        print(Files.delete_tree(Paths.join(directory, "ways")).value(), Files.list(directory).value())

    # Where there is another volume, a directory moves there and back like anywhere else.
    other_volume(directory=string):
        other = f"/dev/shm/rung services {Clock.ticks()}" if Files.is_directory("/dev/shm") else directory + "/other"
        tree = Paths.join(directory, "tree")
        inner = Paths.join(tree, "inner")
        print(Files.create_directory(tree).value(), Files.create_directory(inner).value(), Files.write_text(inner + "/ü", "text").value())
        print([Files.move(tree, other).error()], Files.is_directory(tree), Files.list(other).value(), Files.read_text(other + "/inner/ü").value())
        print(Files.create_directory(tree).value(), Files.move(other, tree).succeeded(), Files.is_directory(other + "/inner"))
        print(Files.delete(tree).value(), Files.move(other, tree).value(), Files.is_directory(other), Files.delete_tree(tree).value())

    # The program starts itself; its words arrive as they were.
    words = ["plain", "two words", "", "quote \" and \\", "\\\\server\\", "\\\"", "ü ✓"]

    process():
        print("before")
        program = Environment.program_path().value().or_default("")
        print(Process.run(program, self.words).value(), Process.run(program, ["end"]).value())
        print(Process.run("no such program").succeeded(), Environment.variable("NO_SUCH_THING"), Environment.directory().succeeded())

    answer(args=[string]):
        if args[0] == "end":
            exit(7)
        print(args == self.words)

    clocks():
        ticks = Clock.ticks()
        sleep(0.02)
        passed = Clock.ticks() - ticks
        print(passed >= 19000 and passed < 20000000, Clock.now() > 1700000000.0)
        print(Random(5).below(1000000) == Random(5).below(1000000), SecureRandom.bytes(16).value() != SecureRandom.bytes(16).value(), SecureRandom.bytes(0).value())
        print(Console.read_line(), Console.is_terminal())
