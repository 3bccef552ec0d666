# Files, directories, paths, the environment and other programs, with what can go wrong.

from files import Files
from paths import Paths
from environment import Environment
from process import Process
from time import Clock

Main:
    directory = ""

    init(args=[string]):
        self.directory = Environment.variable("TMPDIR").or_default(Environment.variable("TEMP").or_default("/tmp")) + f"/rung test {Clock.ticks()}"
        self.files(self.directory)
        self.paths()
        self.surroundings()

    # A message without the name of the test's own directory.
    plain(text=string) -> string:
        result = text
        result.replace(self.directory, "DIRECTORY")
        return result

    files(directory=string):
        print(Files.create_directory(directory).value(), Files.create_directory(directory).value(), Files.is_directory(directory))
        path = Paths.join(directory, "nötes ✓.txt")
        print(Files.write_text(path, "zeile 1\nzeile ü 2\n").value(), Files.append_text(path, "drei").value(), Files.size(path).value())
        print([Files.read_text(path).value().or_default("?")], Files.is_file(path), Files.is_file(directory), Files.is_directory(path))
        print(length(Files.read_bytes(path).value().or_default([u8])))
        missing = Paths.join(directory, "missing")
        print(self.plain(Files.read_text(missing).error()))
        print(self.plain(Files.read_bytes(missing).error()), self.plain(Files.size(missing).error()), self.plain(Files.changed(missing).error()))
        print(self.plain(Files.read_text(directory).error()), self.plain(Files.write_text(directory, "x").error()))
        print(Files.read_text("").error(), Files.read_text("a\0b").succeeded(), Files.write_text("a\0b", "").succeeded(), Files.is_file(""))
        print(self.plain(Files.write_text(Paths.join(missing, "x"), "y").error()))
        print(Files.create_new(path).value(), Files.create_new(missing).value(), Files.size(missing).value())
        print(Files.list(directory).value(), self.plain(Files.list(path).error()), Files.list("/nowhere").error())
        print(Files.write_bytes(missing, [u8(0xff), u8(0)]).value(), self.plain(Files.read_text(missing).error()))
        print(self.plain(Files.move(missing, path).error()), Files.move(missing, path, true).value(), Files.is_file(missing), Files.size(path).value())
        sub = Paths.join(directory, "sub")
        print(Files.create_directory(sub).value(), Files.write_text(Paths.join(sub, "a"), "").value(), self.plain(Files.delete(sub).error()))
        print(self.plain(Files.move(sub, path, true).error()), self.plain(Files.move(path, sub, true).error()))
        other = Paths.join(directory, "other/")
        print(Files.create_directory(other).value(), self.plain(Files.move(other, sub, true).error()), Files.move(sub, other, true).value())
        print(Files.list(directory).value())
        print(Files.delete_tree(directory).value(), Files.delete_tree(directory).value(), Files.delete(path).value(), Files.is_directory(directory))
        print(Files.move("/nowhere/a", "/nowhere/b").error())

    paths():
        for text in ["/a/b.txt", "a", "/", "", "a/", "/a", "a/b/../c/./d//e", "../x/..", ".hidden", "x.tar.gz", "a.b/c", "..", "/../a", "."]:
            print([text, Paths.parent(text), Paths.name(text), Paths.stem(text), Paths.suffix(text), Paths.normalise(text)], Paths.is_absolute(text))
        print(Paths.join("a", "b"), Paths.join("a/", "b"), Paths.join("", "b"), Paths.join("a", "/b"), Paths.join("/", "b"), Paths.join("a", ""))

    surroundings():
        print(Process.run("no such program").error(), Process.run("a\0b").succeeded(), Process.run("/tmp").succeeded(), Process.run("").succeeded())
        print(Environment.variable("NO_SUCH_THING"), Environment.variable(""), Environment.variable("A=B"), Environment.directory().succeeded(), Environment.program_path().succeeded())

