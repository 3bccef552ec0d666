# Files with names and links that only a shell makes, and what the shell gives back.

from files import Files
from paths import Paths
from environment import Environment
from process import Process
from texts import Texts
from time import Clock

Main:
    init(args=[string]):
        directory = Environment.variable("TMPDIR").or_default("/tmp") + f"/rung shell test {Clock.ticks()}"
        Files.create_directory(directory).value()
        self.odd_names(directory)
        self.other_volume(directory)
        self.links(directory)
        # Deeper than a path can be long.
        _ = Process.run("sh", ["-c", "cd \"$1\" && name=$(printf '%0200d' 0) && for i in $(seq 40); do mkdir $name && cd -P $name; done", "sh", directory])
        print(Files.delete_tree(directory).value(), Files.write_text("/dev/full", "x").error(), Files.read_text("/proc/self/mem").error())
        # It claims to be empty, and gives its number to the first call only.
        print(length(Files.read_text("/proc/sys/kernel/pid_max").value().or_default("")) > 2)
        print(Process.run("/bin/sh", ["-c", "exit 3"]).value(), Process.run("sh", ["-c", "echo \"$1 $2\"; exit 0", "x", "a b\"\\", "ü"]).value())

    # Some of them no text can hold.
    odd_names(directory=string):
        for name in ["b", "b!", "two\nlines", "\n", "ü"]:
            Files.create_directory(Paths.join(directory, name + "/")).value()
            Files.write_text(Paths.join(directory, name + "x"), name).value()
        command = "cd \"$1\" && mkdir \"$(printf 'odd\\377')\" && touch \"$(printf 'odd\\377/\\376')\""
        print(Process.run("sh", ["-c", command, "sh", directory]).value())
        print(Files.list(directory).value())
        print(Files.read_text(Paths.join(directory, "two\nlinesx")).value())

    # The names in a list have a "/" behind them when a link leads to a directory.
    links(directory=string):
        command = "cd \"$1\" && mkdir -p links photos && echo precious >photos/a && for i in 1 2 3 4 5; do ln -s ../photos links/$i; done"
        _ = Process.run("sh", ["-c", command, "sh", directory])
        links = Paths.join(directory, "links")
        names = Files.list(links).value().or_default([string])
        print(Files.delete(Paths.join(links, names[0])).value(), Files.delete_tree(Paths.join(links, names[1])).value(), Files.delete_tree(Paths.join(links, names[2] + ".")).value())
        print(Files.move(Paths.join(links, names[3]), Paths.join(links, "moved/")).value(), Files.delete_tree(Paths.join(links, names[4] + "..")).succeeded())
        print(Files.list(links).value(), Files.list(Paths.join(directory, "photos")).value())

    # To another volume where there is one; nobody shall see the difference.
    other_volume(directory=string):
        name = Texts.left(f"rung test {Clock.ticks()}", 249) + "x"  # the longest names have 255 bytes
        other = f"/dev/shm/{name}" if Files.is_directory("/dev/shm") else directory + "/other"
        tree = Paths.join(directory, "tree")
        command = "mkdir -p \"$1/a/b\" && cd \"$1\" && echo 1 >a/b/f && chmod 700 a/b/f && ln -s f a/b/l && ln -s none a/broken && chmod 733 a/b && touch -d 2001-01-01 a/b a/b/f"
        print(Process.run("sh", ["-c", command, "sh", tree]).value())
        print(Files.move(tree, other).value(), Files.is_directory(tree), Files.list(other).value(), Files.list(other + "/a/b").value())
        print(Process.run("sh", ["-c", "cd \"$1/a\" && test -x b/f && readlink b/l broken && find b -maxdepth 0 -printf '%m %TY-%Tm-%Td\\n'", "sh", other]).value())
        print(Files.changed(other + "/a/b/f").value() == Files.changed(other + "/a/b").value())
        print(Files.move(other, tree, true).value(), Files.is_directory(other), Files.delete_tree(tree).value())
