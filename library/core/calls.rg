# Calls that may run on another thread. Where there is one thread only, they run at once.

when comptime.extra_pass_web:
    extend Runtime:
        rt_task_call(home=int, mode=int, trampoline=int, record=int, stream=int, size=int):
            Machine.call_function_1(trampoline, record)
else:
    extend Runtime:
        rt_task_call(home=int, mode=int, trampoline=int, record=int):
            Machine.call_function_1(trampoline, record)

extend Runtime:
    rt_task_call_done(record=int):
        pass

    rt_task_new_identifier(outside=bool) -> int:
        return 0

    rt_task_release_object(object=int, home=int):
        self.rt_release(object)
