# Files, directories, paths, the environment and other programs, with what can go wrong.

from files import Files
from paths import Paths
from environment import Environment
from process import Process
from time import Clock

Main:
    directory = ""

    init(args=[string]):
        self.directory = Environment.variable("TMPDIR").or_default("/tmp") + f"/rung test {Clock.ticks()}"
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
        print(Files.list(directory).value())
        self.odd_names(sub)
        self.other_volume(directory)
        print(Files.delete_tree(directory).value(), Files.delete_tree(directory).value(), Files.delete(path).value(), Files.is_directory(directory))
        print(Files.move("/nowhere/a", "/nowhere/b").error())

    # The shell makes names that no text can hold.
    odd_names(directory=string):
        for name in ["b", "b!", "two\nlines", "\n", "ü"]:
            Files.create_directory(Paths.join(directory, name + "/")).value()
            Files.write_text(Paths.join(directory, name + "x"), name).value()
        command = "cd \"$1\" && mkdir \"$(printf 'odd\\377')\" && touch \"$(printf 'odd\\377/\\376')\""
        print(Process.run("sh", ["-c", command, "sh", directory]).value())
        print(Files.list(directory).value())
        print(Files.read_text(Paths.join(directory, "two\nlinesx")).value())

    # To another volume where there is one; nobody shall see the difference.
    other_volume(directory=string):
        other = f"/dev/shm/rung test {Clock.ticks()}" if Files.is_directory("/dev/shm") else directory + "/other"
        tree = Paths.join(directory, "tree")
        command = "mkdir -p \"$1/a/b\" && cd \"$1\" && echo 1 >a/b/f && chmod 700 a/b/f && ln -s f a/b/l && ln -s none a/broken"
        print(Process.run("sh", ["-c", command, "sh", tree]).value())
        print(Files.move(tree, other).value(), Files.is_directory(tree), Files.list(other).value(), Files.list(other + "/a/b").value())
        print(Process.run("sh", ["-c", "cd \"$1/a\" && test -x b/f && readlink b/l broken", "sh", other]).value())
        print(Files.move(other, tree, true).value(), Files.is_directory(other), Files.delete_tree(tree).value())

    paths():
        for text in ["/a/b.txt", "a", "/", "", "a/", "/a", "a/b/../c/./d//e", "../x/..", ".hidden", "x.tar.gz", "a.b/c", "..", "/../a", "."]:
            print([text, Paths.parent(text), Paths.name(text), Paths.stem(text), Paths.suffix(text), Paths.normalise(text)], Paths.is_absolute(text))
        print(Paths.join("a", "b"), Paths.join("a/", "b"), Paths.join("", "b"), Paths.join("a", "/b"), Paths.join("/", "b"), Paths.join("a", ""))

    surroundings():
        print(Process.run("/bin/sh", ["-c", "exit 3"]).value(), Process.run("sh", ["-c", "echo \"$1 $2\"; exit 0", "x", "a b\"\\", "ü"]).value())
        print(Process.run("no such program").error(), Process.run("a\0b").succeeded(), Process.run("/tmp").succeeded(), Process.run("").succeeded())
        print(Environment.variable("NO_SUCH_THING"), Environment.variable(""), Environment.variable("A=B"), Environment.directory().succeeded(), Environment.program_path().succeeded())

