# The run-time library, loaded with every program.
#
# Generated code calls the functions of `Runtime` by name. They stand in the files beside this
# one, by topic, and call each other through `self`. Objects are read and written at the offsets
# below, which the compiler shares.

interface Any:
    pass

# Library records that copy themselves when they go to another thread.
interface Portable:
    save() -> int
    load(handle=int)

Runtime:
    pass

# What the modules of the standard library may ask of the system.
RuntimeServices:
    pass

# Why a service failed, as its result. The module `files` knows most of them by the same names.
Reason:
    missing = -1
    exists = -2
    refused = -3
    not_empty = -4
    invalid_name = -5
    other = -7
    unavailable = -8
    no_space = -9
    too_many_files = -10
    no_program = -11
    other_volume = -18

# What a socket says in place of a result.
SocketState:
    failed = -1
    must_wait = -2
    refused = -3
    unreachable = -4
    too_many = -5

foreign Memory("intrinsic"):
    load_u8(address=int) -> int
    load_u16(address=int) -> int
    load_u32(address=int) -> int
    load_i32(address=int) -> int
    load_i64(address=int) -> int
    load_f64(address=int) -> float
    store_8(address=int, value=int)
    store_16(address=int, value=int)
    store_32(address=int, value=int)
    store_64(address=int, value=int)
    store_f64(address=int, value=float)
    copy_memory(target=int, source=int, count=int)
    move_memory(target=int, source=int, count=int)
    fill_memory(target=int, value=int, count=int)

foreign Machine("intrinsic"):
    call_function_1(function=int, first=int) -> int
    call_function_2(function=int, first=int, second=int) -> int
    call_function_3(function=int, first=int, second=int, third=int) -> int
    thread_block() -> int = "runtime_block"
    static_name_address(kind=int) -> int
    location_table() -> int
    source_file_table() -> int
    name_table() -> int
    data_image_header() -> int
    object_address(object=Any) -> int
    text_address(text=string) -> int = "object_address"
    text_word(text=string, offset=int) -> int = "header_word"
    list_address(list=[u8]) -> int = "object_address"
    list_data(list=[u8]) -> int = "data_address"
    text_at(address=int) -> string = "object_at"
    switch_fiber(fiber=int, next=int)
    fiber_entry_routine() -> int
    frame_pointer() -> int
    stack_pointer() -> int
    float_bits(value=float) -> int
    float_from_bits(bits=int) -> float
    trap()

# The header of every counted object, and the block that holds it.
Object:
    block_class = -8
    generation = -4
    references = 0
    description = 8
    first_field = 16
    count_of_constants = 0x2000000000000000  # at least
    cut_short = 0x20000000  # in the class of the block: the `init` was given up, `destroy` does not run

TextObject:
    size = 16
    count = 24
    hash = 32
    data = 40
    frozen = 48
    inline_text = 56
    hash_of_short_text = -0x4000000000000000  # at least; equal hashes then mean equal texts
    buffer = 56  # of texts that have one of their own: where it begins
    first_buffer = 64  # its capacity stands before it
    first_capacity = 63

ListObject:
    element = 16
    count = 24
    capacity = 32
    data = 40
    size = 48

# A copy of the rows of a list behind each other.
FlatRows:
    shift = 0  # moves an index to the distance of its row
    width = 8  # of each row
    elements = 16
    largest = 0x20000
    never = -0x4000000000000000

MapObject:
    key = 16
    value = 24
    count = 32
    bound = 40
    entries = 48
    entry_size = 56     # these two have 4 bytes each
    value_offset = 60
    slots = 64
    mask = 72           # these two as well
    first = 76          # the position of the first used entry
    shift = 80
    numbers = 88
    key_offset = 96     # these, too
    zero = 100
    capacity = 104      # and these
    walked = 108        # 1 when a loop has gone through the map since there was room
    size = 112

ChannelObject:
    element = 16
    count = 24
    capacity = 32
    buffer = 40
    first = 48
    receivers = 56
    senders = 64
    separate = 72
    returned = 80  # how many of the first values were given back
    size = 88

PoolObject:
    record = 16
    element_size = 24
    plain = 32
    first_chunk = 40
    last_chunk = 48
    next_object = 56  # where the next one goes, and the end of the last chunk
    limit = 64
    count = 72
    description = 80
    size = 88

# What the compiler tells about a type: its size and the functions that handle its values.
TypeDescription:
    size = 0
    retain = 8
    release = 16
    equals = 24
    hash = 32
    compare = 40  # negative: the first comes before the second; records say no more than this
    text = 48
    key_kind = 56
    row_kind = 57
    order_text = 60  # where a record has the text that it is ordered by, or -1
    counted_words = 64  # a byte for each place that holds a counted object: its distance in words, plus 1; or 0
    write = 72  # these two only where values travel between the threads of a page
    read = 80

# Which keys of maps need no code of their own. Those that take a word have odd numbers.
KeyKind:
    other = 0
    number = 1
    text = 2
    word = 3
    words = 4

# How values that lie one behind the other are compared without calls.
RowKind:
    other = 0  # not at all
    plain = 1  # as bytes
    floats = 2
    short_floats = 3

RecordDescription:
    name = 0
    end_function = 8
    finaliser = 16
    size = 24
    interfaces = 32

# The descriptions of the built-in objects.
BuiltinObject:
    text = 0
    list = 1
    map = 2
    registration = 3
    channel = 4
    pool = 5

# Words of the block of 4096 bytes that each thread has. Generated code knows those below 1024 and
# from 2432 to 2656.
ThreadBlock:
    stack_limit = 600
    segment = 608
    segment_end = 616
    system_stack_top = 624
    main_stack_low = 632
    main_stack_high = 640
    system_stack_limit = 648
    grow_return = 672
    grow = 688
    unwind_state = 696
    save_top = 704
    save_limit = 712
    poll_countdown = 752
    spare_lists = 800  # four chains
    spare_pause = 832
    main_block = 848

    current_fiber = 1024
    thread_fiber = 1032
    ready_first = 1040  # of a queue
    ready_last = 1048
    sleepers = 1056
    sleeper_count = 1064
    next_ticket = 1072
    socket_waiters = 1080
    owned_tasks = 1088
    spare_fibers = 1096
    ended_fiber = 1104
    switches = 1112
    output = 1120  # a text builder: three words
    line_start = 2632  # in the output: where the line stands that is not complete
    line_held = 2640  # how much of that line waits for a value whose code may print
    socket_calls = 2648  # since the clock was last read for them
    socket_turn = 2664  # when the others last got their turn for them
    ready_at_sockets = 2376  # notes of those who were woken, but did not go on yet
    socket_writers = 2416  # a table of lists
    next_socket_look = 2424  # when the sockets may be asked again while tasks can go on
    woken_to_end = 2384  # 1 when a task that was woken had to end before it went on
    ended_sleeps = 2672  # entries among the sleepers that count for nothing
    is_stuck = 2496  # 1 when every task waits for others, and the program's own one has to say so
    spare_builder = 1144
    line_output = 1152
    first_frame = 1160
    fresh_next = 1168
    fresh_end = 1176
    spare_chunks = 1184
    powers = 1192
    region_size = 1200
    known_sines = 2344
    known_values = 2352
    lowest_fiber = 2128  # the last one that waits on the system's stack

    # For threads.
    number = 1208  # the main thread has 0
    inbox = 1216
    dozing = 1224
    alarm = 1232
    task_count = 1240
    returned_blocks = 1248
    home_count = 2048
    is_outside = 2400  # 1 while the thread waits for the input or another program
    file_calls = 2280  # a number of 4 bytes that is odd during such a call, and what it was at the last look
    last_releases = 2408  # of parallel objects, which are on their way to this thread

    # Only the main thread's block has these.
    argument_pointer = 1256
    failing = 1264
    c_exit = 1272
    output_lost = 1280  # 1 when something that was printed could not be written
    threads = 1288  # the table of all blocks
    thread_count = 1296
    hopeless_count = 1304
    jobs_lock = 1312
    first_job = 1320  # of a queue
    channel_lock = 1344
    output_lock = 1352
    shared_output = 1360  # a text builder
    input = 1384
    input_place = 1392
    input_end = 1400
    input_lock = 1408
    doze_lock = 1416

    # For a message when there is no memory.
    call_site = 1424  # a `CallSite`
    last_message = 1472  # 512 bytes

    known_cells = 2000
    program_thread = 2008
    socket_functions = 2016
    thread_signal = 2024
    callback_lock = 2032
    callback_count = 2040
    threads_lock = 2064
    thread_limit = 2072
    processors = 2080
    endings = 2360  # see `Endings`
    job_is_late = 2056  # from when on, or 0

    # For threads with callbacks; see `rt_callback_run`.
    guests_outside = 2392  # the first of the guests that are in outside code
    stand_in = 2088
    principal = 2096
    turn = 2104
    turn_gate = 2112
    guest_count = 2120
    late_calls = 2464  # see there
    is_at_callbacks = 2480  # 1 while the thread has the lock of the callbacks or waits for it
    runs_as = 2472  # whose turn the thread has or waits for, or 0; in the block that it has in outside code
    alarm_number = 2136
    small_numbers = 2144  # four words of the first block
    sleep_functions = 2176  # two words of the first block

    code_pages = 2272  # that the console had before, two numbers of 4 bytes in the first block

    open_lines = 2288  # two text builders of the first block, for the log
    asset_manager = 2336
    page_turn_end = 2368

    # For libraries.
    library_user = 2192
    library_depth = 2200
    library_lock = 2208  # 64 bytes, which the system uses
    library_turn = 856   # as well
    library_entrance = 760
    library_visits = 768
    spare_guests = 776
    rest_function = 784

    exit_value = 792  # the number of the value that ends with the process, and 1; Windows
    own_address = 2432
    thread_place = 2440
    foreign_threads = 2448
    thread_key = 2456
    temporary = 2520  # 1 in the block of a thread that only calls in from outside

    # For the workers of a page.
    homes = 2528
    begun_loops = 2536
    first_passes = 2544  # of a queue
    waiting_loop = 2560
    work_times = 2568
    receiver = 2576  # of the message that is being written
    sender = 2584    # of the message that is being read
    stand_ins = 2592
    channel_jobs = 2600
    transfer_request = 2608  # three words

    main_hook = 2656
    free_blocks = 2680
    free_blocks_end = 4096
