when (comptime.is_linux or comptime.is_android) and not comptime.virtual_machine

# The numbers of the kernel's functions, and of its flags where processors differ.

when comptime.architecture == "x64":
    KernelCall:
        read = 0
        write = 1
        seek = 8
        open = 257
        close = 3
        file_status = 332
        unlink = 263
        make_directory = 258
        rename = 316
        read_directory = 217
        current_directory = 79
        read_link = 267
        make_link = 266
        make_pipe = 293
        make_event = 290
        clone = 56
        execute = 59
        wait_process = 61
        exit_group = 231
        map_memory = 9
        unmap_memory = 11
        move_pages = 25
        advise_memory = 28
        resource_limit = 302
        clock_time = 228
        clock_sleep = 230
        signal_action = 13
        signal_mask = 14
        take_signal = 128
        signal_stack = 131
        kill = 62
        process_number = 39
        futex = 202
        random = 318
        socket = 41
        bind = 49
        listen = 50
        accept = 288
        connect = 42
        socket_option = 55
        set_socket_option = 54
        send = 44
        receive = 45
        poll = 271
        processor_mask = 204
        set_rights = 268
        set_times = 280

    OpenFlag:
        directory_only = 0x10000
        large_file = 0x0
elif comptime.architecture == "arm64":
    KernelCall:
        read = 63
        write = 64
        seek = 62
        open = 56
        close = 57
        file_status = 291
        unlink = 35
        make_directory = 34
        rename = 276
        read_directory = 61
        current_directory = 17
        read_link = 78
        make_link = 36
        make_pipe = 59
        make_event = 19
        clone = 220
        execute = 221
        wait_process = 260
        exit_group = 94
        map_memory = 222
        unmap_memory = 215
        move_pages = 216
        advise_memory = 233
        resource_limit = 261
        clock_time = 113
        clock_sleep = 115
        signal_action = 134
        signal_mask = 135
        take_signal = 137
        signal_stack = 132
        kill = 129
        process_number = 172
        futex = 98
        random = 278
        socket = 198
        bind = 200
        listen = 201
        accept = 242
        connect = 203
        socket_option = 209
        set_socket_option = 208
        send = 206
        receive = 207
        poll = 73
        processor_mask = 123
        set_rights = 53
        set_times = 88

    OpenFlag:
        directory_only = 0x4000
        large_file = 0x0
else:
    KernelCall:
        read = 3
        write = 4
        seek = 19
        open = 295
        close = 6
        file_status = 383
        unlink = 301
        make_directory = 296
        rename = 353
        read_directory = 220
        current_directory = 183
        read_link = 305
        make_link = 304
        make_pipe = 331
        make_event = 328
        clone = 120
        execute = 11
        wait_process = 114
        exit_group = 252
        map_memory = 192
        unmap_memory = 91
        move_pages = 163
        advise_memory = 219
        resource_limit = 340
        clock_time = 403
        clock_sleep = 407
        signal_action = 174
        signal_mask = 175
        take_signal = 177
        signal_stack = 186
        kill = 37
        process_number = 20
        futex = 422
        random = 355
        socket = 359
        bind = 361
        listen = 363
        accept = 364
        connect = 362
        socket_option = 365
        set_socket_option = 366
        send = 369
        receive = 371
        poll = 414
        processor_mask = 242
        set_rights = 306
        set_times = 412

    OpenFlag:
        directory_only = 0x10000
        large_file = 0x8000

KernelFolder:
    working = -100  # in place of the handle of a folder

# Among the threads of this process only.
Futex:
    sleep = 128
    wake = 129

# Apps may not use the newer calls for the status of a file and for renaming, which some versions of
# Android end them for.
when comptime.is_android and comptime.architecture == "arm64":
    AppCall:
        file_status = 79
        rename = 38
        change_directory = 49

    AppStatus:
        mode = 16
elif comptime.is_android:
    AppCall:
        file_status = 262
        rename = 264
        change_directory = 80

    AppStatus:
        mode = 24
