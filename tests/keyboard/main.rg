# Runs programs that deal with Ctrl-C, and then others one after the other until one is ended by it.
from process import Process

Main:
    run(script=string):
        print(Process.run("sh", ["-c", script]).value())

    interrupted(number=int) -> int:
        return Process.run("sh", ["-c", f"kill -INT $$; exit {number}"]).value().or_default(0)

    # Threads that have worked take nothing from the keyboard, and pass on what they start with.
    init(args=[string]):
        print(parallel [self.interrupted(number) for number in [1, 2]])
        self.run("trap 'caught=1' INT; echo ready; while [ -z \"$caught\" ]; do sleep 0.1; done; echo caught")
        self.run("trap 'exit 3' INT; echo ready; while true; do sleep 0.1; done")
        while true:  # a shell might pass the signal over while it starts a program
            self.run("exec perl -e '$| = 1; print \"ready\\n\"; sleep 20'")
