# Files that an Android app brings along in its package, read as files are read everywhere.

from files import Files

Main:
    init(args=[string]):
        print(Files.read_text("assets/greeting.txt").value())
        print(Files.read_bytes("assets/more/lines.txt").value(), Files.size("assets/more/lines.txt").value())
        print(Files.list("assets/more").value(), Files.list("assets").value())
        print(Files.list("assets/only").value(), Files.is_directory("assets/only/inner"))
        print(Files.is_file("assets/greeting.txt"), Files.is_file("assets/more"), Files.is_directory("assets/more"))
        print(Files.read_text("assets/missing.txt").error())
        print(Files.is_file("assets/missing.txt"), Files.is_directory("assets/missing"))
