when not comptime.extra_pass

# Parallel work where there is one thread only.

ParallelCall:
    done = 0
    fiber = 8

extend Runtime:
    when not comptime.extra_pass_web:
        # The call is a task of its own: it goes on when the one that waits for it has to end.
        rt_task_call(home=int, mode=int, trampoline=int, record=int):
            Memory.store_64(record + ParallelCall.done, 0)
            Memory.store_64(record + ParallelCall.fiber, self.current_fiber())
            self.make_ready(self.new_fiber(trampoline, record))
            while Memory.load_i64(record + ParallelCall.done) == 0:
                self.rt_fiber_suspend()

        rt_task_call_done(record=int):
            Memory.store_64(record + ParallelCall.done, 1)
            self.wake_waiting(Memory.load_i64(record + ParallelCall.fiber))

        rt_task_new_identifier(outside=bool) -> int:
            return 0

        rt_task_release_object(object=int, home=int):
            self.rt_release(object)

        rt_loop_run(worker=int, frame=int, count=int, transfer=int):
            for i in range(count):
                Machine.call_function_2(worker, frame, i)
            self.rt_memory_free(frame)

    # The thread does nothing else while a call reads.
    is_call_given_up() -> bool:
        return false

    rt_callback_run(entry=int, frame=int, function=int):
        Machine.call_function_1(function, frame)

    rt_turn_leave() -> int:
        return 0

    rt_turn_return(way=int):
        pass

    guest_count() -> int:
        return 0

    # A library lets callbacks in from other threads.
    rt_keep_for_outside(list=int):
        when not comptime.is_web and not comptime.virtual_machine:
            visit = Memory.load_i64(Machine.thread_block() + ThreadBlock.library_visits)
            while visit != 0:
                self.refuse_change(Memory.load_i64(visit + Visit.current_fiber), list)
                visit = Memory.load_i64(visit)

    rt_thread_main(block=int):
        Machine.trap()

    main_block() -> int:
        return Machine.thread_block()

    run_task(function=int, argument=int):
        Machine.call_function_1(function, argument)

    # Channels and the output need no lock.
    lock(place=int):
        pass

    try_lock(place=int) -> bool:
        return true

    unlock(place=int):
        pass

    claim_word(place=int, value=int) -> bool:
        is_free = Memory.load_i64(place) == 0
        Memory.store_64(place, value)
        return is_free

    wait_for_service(note=int):
        self.rt_fiber_suspend()

    tell_served(note=int):
        Memory.store_64(note + ChannelNote.served, 1)
        self.wake_waiting(Memory.load_i64(note + ChannelNote.fiber))

    go_outside():
        pass

    come_back():
        pass

    count_file_call():
        pass

    read_inbox() -> bool:
        return false

    take_job() -> bool:
        return false

    silence_alarm(alarm=int):
        pass

    # Nobody else could bring work.
    when not comptime.is_web:
        doze(microseconds=int):
            if self.rt_waits_outside(microseconds):
                return
            if self.rt_awaits_sockets():
                self.wait_for_sockets(microseconds)
            elif microseconds < 0:
                self.report_stuck()
            elif microseconds > 0:
                self.sleep_thread(microseconds)
