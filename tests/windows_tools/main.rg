# What tools for Windows do there: they start batch files, and delete and move trees with read-only parts.
from console import Console
from environment import Environment
from files import Files
from paths import Paths
from process import Process
from time import Clock

Main:
    run(words=[string]):
        program = words[0]
        words.remove_at(0)
        Console.flush()
        print(Process.run(program, words).value())

    shell():
        _ = Files.write_text("tool.bat", "@echo off\r\necho [%1] [%2]\r\nexit 5\r\n")
        _ = Files.write_text("my tool.bat", "@echo off\r\necho my [%1] [%2]\r\nexit 6\r\n")
        print(Process.run("tool.bat").error())
        self.run(["cmd", "/c", "exit 7"])
        self.run(["cmd", "/c", "echo", "hello"])
        self.run(["cmd", "/c", "tool.bat", "x", "c d"])
        self.run(["cmd.exe", "/d", "/c", "tool.bat", "a&b"])
        self.run(["CMD", "/C", "my tool.bat", "a&b"])
        self.run(["C:/windows/system32/cmd", "/c", "my tool.bat"])

    paths():
        for text in ["\\\\server\\share\\a\\..\\..\\b", "//server/share", "\\\\?\\C:\\work\\..\\..\\x", "C:\\a\\b\\", "C:a"]:
            print(Paths.normalise(text), Paths.parent(text), Paths.name(text), Paths.is_absolute(text))
        for text in ["src\\main.rg", ".\\src/main.rg", "src\\a\\..\\main.rg", "\\\\server/share\\", "C:\\a\\..", "..\\..", "C:a\\..\\..\\b"]:
            print(Paths.normalise(text))
        print(Paths.join("C:\\work", "a.txt"), Paths.join("C:/work", "a.txt"))
        here = "\\\\?\\" + Environment.directory().value().or_default("?")
        name = here + "/here.txt"
        print(Files.write_text(name, "hello").value(), Files.read_text("here.txt").value(), "here.txt" in Files.list(here).value().or_default([string]))

    trees():
        print(Files.delete("full").error(), Files.delete("read only").value(), Files.move("a", "b", true).value(), Files.read_text("b").value())
        other = f"C:\\tree {Clock.ticks()}"  # on another volume
        print(Files.move("tree\\", other + "\\").value(), Files.is_directory("tree"), Files.list(other).value())
        print(Files.delete_tree(other + "/").value(), Files.is_directory(other))

    init(args=[string]):
        if length(args) > 0:
            while true:
                print("still here")
                sleep(0.01)
        self.shell()
        self.paths()
        self.trees()
