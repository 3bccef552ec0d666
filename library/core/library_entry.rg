# Library builds: every exported function begins with `rt_library_enter` and ends with
# `rt_library_leave`. Threads of the host come in one after the other; the one that is inside may come
# in again through outside code.

# Each lock is free when it holds zeros.
when comptime.is_windows:
    foreign LibraryHost("kernel32"):
        this_thread() -> word = "GetCurrentThreadId"
        lock(place=word) = "AcquireSRWLockExclusive"
        unlock(place=word) = "ReleaseSRWLockExclusive"
elif comptime.is_macos:
    foreign LibraryHost("/usr/lib/libSystem.B.dylib"):
        this_thread() -> word = "pthread_self"
        lock(place=word) = "os_unfair_lock_lock"
        unlock(place=word) = "os_unfair_lock_unlock"
elif comptime.is_android:
    foreign LibraryHost("libc.so"):
        this_thread() -> word = "pthread_self"
        lock(place=word) = "pthread_mutex_lock"
        unlock(place=word) = "pthread_mutex_unlock"
elif comptime.is_linux and not comptime.virtual_machine:
    foreign LibraryHost("?libc.so.6"):
        this_thread() -> word = "pthread_self"
        lock(place=word) = "pthread_mutex_lock"
        unlock(place=word) = "pthread_mutex_unlock"

extend Runtime:
    # True for the first caller, who runs the initialiser. Until it has the lock, the thread must use
    # nothing that others use, the words about stacks included: outside code is called right here.
    rt_library_enter() -> bool:
        block = Machine.runtime_block()
        when not comptime.is_web and not comptime.virtual_machine:
            thread = LibraryHost.this_thread()
            if Memory.load_i64(block + ThreadBlock.library_user) != thread:
                LibraryHost.lock(block + ThreadBlock.library_lock)
                Memory.store_64(block + ThreadBlock.library_user, thread)
            Memory.store_64(block + ThreadBlock.library_depth, Memory.load_i64(block + ThreadBlock.library_depth) + 1)
        if Memory.load_i64(block + ThreadBlock.current_fiber) != 0:
            return false
        self.start_scheduler()
        return true

    rt_library_leave():
        self.rt_elements_check()
        self.flush_output()
        when not comptime.is_web and not comptime.virtual_machine:
            block = Machine.runtime_block()
            depth = Memory.load_i64(block + ThreadBlock.library_depth) - 1
            Memory.store_64(block + ThreadBlock.library_depth, depth)
            if depth == 0:
                Memory.store_64(block + ThreadBlock.library_user, 0)
                LibraryHost.unlock(block + ThreadBlock.library_lock)
