// Runs a program that was compiled to WebAssembly, on a page or in Node.js. The functions of the page see
// nothing of it but `$host`, so that they find the page's own names.
//
// The program cannot keep its stack while it waits. Its functions come back early instead: `state` of
// its block tells so. It is entered again, in the same way, when it is to go on. Tasks are run by its
// function `resume`.
//
// Parallel work runs in workers. They load this script, too, but enter the program at another place,
// with a memory of their own. All messages between them pass the page's thread, so that they arrive in
// the order in which they were sent.

const $host = (() => {

const in_node = typeof process === "object" && Boolean(process.versions?.node);
const node = in_node ? {
  crypto: require("crypto"),
  files: require("fs"),
  path: require("path"),
  system: require("os"),
  threads: require("worker_threads"),
  zlib: require("zlib"),
} : null;
const in_worker = in_node ? !node.threads.isMainThread : typeof document === "undefined";
// No module is the current script, but a trace names it.
const traced_address = () => new Error().stack.match(/\w+:\/\/.*?(?=:\d+:\d+)/)?.[0];
const script_address = in_node
  ? __filename
  : in_worker ? "" : document.currentScript?.src || traced_address();

const State = {running: 0, unwinding: 1, rewinding: 2};

// Words of the program's block and of its objects, named as in the library.
const ThreadBlock = {stack_limit: 600, unwind_state: 696, current_fiber: 1024};
const TextObject = {size: 16, data: 40};
const ListObject = {count: 24, data: 40};
const Callback = {registry: 32};  // the number of the function that the program exports

const stack_size = 0x10000;
const stack_reserve = 0x2000;  // for the report of an overflow

let program = null;  // what the module exports
let memory = null;
let block = 0;
let has_ended = false;
let is_running = false;

class ProgramEnd extends Error {}

// The end of the program

function end_program(code) {
  if (has_ended) return;
  has_ended = true;
  if (in_worker) return tell_page({exit: code});
  if (in_node) process.exit(code);
  for (const {worker} of workers.values()) worker.terminate();
  page_output.end_line();
  console_output.end_line();
  document.documentElement.dataset.exit = code;
}

let called_function = "";  // of the page, while it runs and when it has failed

function fail(error, failed_function = called_function) {
  if (has_ended || error instanceof ProgramEnd) return;
  const reason = reason_of(error);
  const place = failed_function === "" || reason === stack_overflow ? "" : `${failed_function}: `;
  write_message(Output.failure, `failure: ${place}${reason}`);
  end_program(101);
}

const stack_overflow = "stack overflow";
const ended_list = "a list ends for the script when its function returns; keep list.slice()";

function reason_of(error) {
  if (error instanceof RangeError && /call stack/i.test(error.message)) return stack_overflow;
  const reason = error?.message || String(error ?? "");
  if (/detached ArrayBuffer|(ArrayBuffer|source data) has been detached/.test(reason)) return ended_list;
  return reason === "" || reason.startsWith("[object ") ? "the page gives no reason" : reason;
}

// Output

// A failure stands on the page and in the console.
const Output = {page: 1, console: 2, failure: 3};

// A mark at the beginning of a text is a character like others.
const new_decoder = () => new TextDecoder("utf-8", {ignoreBOM: true});

// Texts arrive in pieces that may end inside a character. A place that the page has removed is none.
const page_output = {
  decoder: new_decoder(),
  place: null,
  open_place(parent) {
    this.place = document.createElement("pre");
    parent.append(this.place);
  },
  write(bytes) {
    if (!this.place?.isConnected) this.open_place(document.body ?? document.documentElement);
    this.place.append(this.decoder.decode(bytes, {stream: true}));
  },
  end_line() {
    if (this.place) this.place.append(this.decoder.decode());
  },
  // It is seen also where the page has hidden its content, or covers it.
  write_failure(bytes) {
    this.end_line();
    if (this.place && !this.place.textContent.endsWith("\n")) this.place.append("\n");
    this.write(bytes);
    this.place.scrollIntoView({block: "end", behavior: "instant"});
    if (is_seen(this.place)) return;
    this.open_place(document.documentElement);
    this.write(bytes);
    this.place.style.cssText = "display: block; position: fixed; inset: auto 0 0 0; margin: 0; " +
      "z-index: 2147483647; background: Canvas; color: CanvasText";
    this.place.popover = "manual";
    this.place.showPopover?.();
  },
};

// Whether the last line of the place is in sight and nothing stands before it.
function is_seen(place) {
  const {left, bottom} = place.getBoundingClientRect();
  const is_visible = place.checkVisibility?.({checkOpacity: true}) ?? true;
  return is_visible && document.elementFromPoint(left + 1, bottom - 1) === place;
}

const console_output = {
  decoder: new_decoder(),
  line: "",
  write(bytes) {
    const lines = (this.line + this.decoder.decode(bytes, {stream: true})).split("\n");
    this.line = lines.pop();
    for (const line of lines) console.error(line);
  },
  end_line() {
    if (this.line !== "") console.error(this.line);
  },
};

function write_message(handle, text) {
  write_output(handle, new TextEncoder().encode(text + "\n"));
}

function write_output(handle, bytes) {
  if (in_worker) {
    tell_page({handle, bytes: bytes.slice()});
  } else if (in_node) {
    write_file(handle === Output.page ? 1 : 2, bytes);
  } else if (handle === Output.page) {
    page_output.write(bytes);
  } else {
    console_output.write(bytes);
    if (handle === Output.failure) page_output.write_failure(bytes);
  }
}

function write_file(handle, bytes) {
  for (let start = 0; start < bytes.length;) {
    try {
      start += node.files.writeSync(handle, bytes, start);
    } catch (error) {
      if (error.code === "EPIPE") return;
      if (error.code !== "EAGAIN") throw error;
    }
  }
}

// Values of the program and of the script. Addresses and handles are numbers; 0 stands for null. The
// engine takes their highest bit for a sign.

function word_at(address) {
  return new DataView(memory.buffer).getUint32(address, true);
}

function set_word(address, value) {
  new DataView(memory.buffer).setUint32(address, value, true);
}

function read_bytes(address, length) {
  return new Uint8Array(memory.buffer, address, length);
}

function allocate(size) {
  return program.allocate(size) >>> 0;
}

const text_decoder = new_decoder();

function read_text(address) {
  if (address === 0) return null;
  const text = address >>> 0;
  return text_decoder.decode(read_bytes(word_at(text + TextObject.data), word_at(text + TextObject.size)));
}

// Lists are views of the memory as long as the page's function runs: copies of large ones take long. What
// the page keeps of them must not show what stands there later, so they all end with the function.
let has_views = false;

function read_list(address, View) {
  const list = address >>> 0;
  return read_array(word_at(list + ListObject.data), View, word_at(list + ListObject.count));
}

function read_array(address, View, length) {
  has_views = true;
  return new View(memory.buffer, address >>> 0, length);
}

function end_views() {
  memory.grow(0);
  has_views = false;
}

// While a function calls back, the program may change its lists and move them. So the function has copies, here
// by the addresses of the lists; each side finds what the other one has done whenever its turn comes.
let copies = null;

function read_copy(address, read) {
  copies ??= new Map();
  if (!copies.has(address)) copies.set(address, {read, copy: read(address).slice()});
  return copies.get(address).copy;
}

function write_back({read, copy}, address) {
  const list = read(address);
  list.set(copy.subarray(0, list.length));
}

function read_again({read, copy}, address) {
  copy.set(read(address).subarray(0, copy.length));
}

function make_text(value) {
  const bytes = new TextEncoder().encode(String(value));
  const address = allocate(bytes.length + 1);
  read_bytes(address, bytes.length).set(bytes);
  const text = program.make_string(address, bytes.length);
  program.free(address);
  return text;
}

// One object has one number.
const objects = [null];
const numbers = new Map();

function make_handle(object) {
  if (object === null || object === undefined) return 0;
  let number = numbers.get(object);
  if (number === undefined) {
    number = objects.push(object) - 1;
    numbers.set(object, number);
  }
  return number;
}

function read_handle(number) {
  return objects[number];
}

function make_character(value) {
  const is_character = Number.isInteger(value) && value >= 0 && value <= 0x10ffff && value >> 11 !== 0x1b;
  if (!is_character) throw new Error(`${value} is no character; codePointAt gives the number of one`);
  return value;
}

// What a script gives becomes a value of the program, by the letter of its kind: a text, one that may be
// missing, a handle, a truth value, a character, a number without a sign or another one. No letter: nothing.
const makers = {
  "": () => undefined,
  s: (value) => make_text(value ?? ""),
  t: (value) => value === null || value === undefined ? 0 : make_text(value),
  h: make_handle,
  b: (value) => value ? 1 : 0,
  c: make_character,
  u: Number,
  n: Number,
};

function maker_of(kind) {
  const make = makers[kind];
  return (value) => {
    if (value instanceof Promise && kind !== "") {
      throw new Error("the script gives a promise; write 'await' before it");
    }
    return make(value);
  };
}

// Functions of the program for the page, by the addresses of their records, as long as they are
// registered. `makers` has one for each parameter; `owner` is the page's function that has them. A `borrower`
// has them only until it returns; `work` is what it waits for.
const callbacks = new Map();
const warned_borrowers = new Set();
let called_record = 0;

function take_text(address) {
  const text = read_text(address);
  program.release(address);
  return text;
}

// What they give becomes a value of the script.
const result_readers = {
  "": () => undefined,
  s: take_text,
  t: take_text,
  h: read_handle,
  b: Boolean,
  c: (number) => number,
  u: (number) => number >>> 0,
  n: (number) => number,
};

function read_callback(address, kinds, result, borrower) {
  const record = address >>> 0;
  const run = program.functions.get(word_at(record + Callback.registry));
  const read_result = result_readers[result];
  const makers = Array.from(kinds, maker_of);
  const callback = {record, run, makers, read_result, owner: called_function, borrower, work: begun_work};
  callbacks.set(record, callback);
  return (...values) => call_program(callback, values);
}

function warn_of_late_call({borrower, work}) {
  if (!borrower || work?.is_open || warned_borrowers.has(borrower)) return;
  warned_borrowers.add(borrower);
  write_message(Output.console, `warning: '${borrower}' has returned, so its callbacks reach nobody; ` +
    "declare it with '-> registration' and keep what it returns");
}

function call_program(callback, values) {
  const {record, run, makers, read_result} = callback;
  if (has_ended) return undefined;
  if (record === 0) return warn_of_late_call(callback);
  try {
    return on_other_stack(() => {
      const words = makers.map((make, i) => make(values[i]));
      called_record = record;
      copies?.forEach(write_back);
      const result = read_result(run(...words));
      copies?.forEach(read_again);
      return result;
    });
  } catch (error) {
    // Where the program itself has made the page call, it ends when the page's function has come back.
    fail(error, called_function || callback.owner);
    return undefined;
  } finally {
    wake_up();
  }
}

// Running

// While the program waits, its frames still lie on its stack. Whatever runs meanwhile has another one.
const other_stacks = {scheduler: 0, callbacks: 0};

function on_stack(low, run) {
  const top = program.stack_pointer.value;
  const limit = word_at(block + ThreadBlock.stack_limit);
  program.stack_pointer.value = low + stack_size;
  set_word(block + ThreadBlock.stack_limit, low + stack_reserve);
  is_running = true;
  const result = run();
  is_running = false;
  program.stack_pointer.value = top;
  set_word(block + ThreadBlock.stack_limit, limit);
  return result;
}

function on_other_stack(run) {
  if (has_ended) throw new ProgramEnd();
  return is_running || block === 0 ? run() : on_stack(other_stacks.callbacks, run);
}

// Whether the program came back before its end.
function enter(run) {
  is_running = true;
  run();
  is_running = false;
  if (block === 0 || word_at(block + ThreadBlock.unwind_state) !== State.unwinding) return false;
  set_word(block + ThreadBlock.unwind_state, State.running);
  while (own_messages.length > 0) take_message(own_messages.shift());
  return true;
}

async function run_to_end(entry) {
  let is_waiting = enter(entry);
  if (in_worker) tell_page({is_ready: true});
  while (is_waiting) {
    // Others run until the program itself can go on.
    const schedule = () => on_stack(other_stacks.scheduler, program.resume);
    while (enter(schedule)) {
      await scheduler_rest;
      if (has_ended) return;
      set_word(block + ThreadBlock.unwind_state, State.rewinding);
    }
    set_word(block + ThreadBlock.unwind_state, State.rewinding);
    is_waiting = enter(entry);
  }
}

// Waiting

// The work of the page for each task that waits for it, and the tasks whose work is done.
const works = new Map();
const ready_tasks = [];
let begun_work = null;  // while its function is called

let scheduler_rest = null;  // while the scheduler waits, the end of its rest
let wake_up = () => {};

// An import of the program that waits. It is called a second time, when its work is done, to give the
// result.
function waiting_import(name, call, make_result) {
  return (...values) => {
    if (word_at(block + ThreadBlock.unwind_state) === State.rewinding) {
      set_word(block + ThreadBlock.unwind_state, State.running);
      if (scheduler_rest) {
        scheduler_rest = null;
        return 0;
      }
      const task = word_at(block + ThreadBlock.current_fiber);
      const {result} = works.get(task);
      works.delete(task);
      // Only now, since the task may have ended before.
      return make_result(result);
    }
    const work = {result: undefined, is_open: true};
    begun_work = work;
    const promise = call(...values);
    begun_work = null;
    if (!scheduler_rest) {
      const task = word_at(block + ThreadBlock.current_fiber);
      works.set(task, work);
      // A task that has to end goes on at once: what becomes of its work concerns nobody.
      const is_wanted = () => works.get(task) === work;
      promise.then((result) => {
        work.is_open = false;
        if (!is_wanted()) return;
        work.result = result;
        ready_tasks.push(task);
        wake_up();
      }, (error) => {
        if (is_wanted()) fail(error, name);
      });
    }
    set_word(block + ThreadBlock.unwind_state, State.unwinding);
    return 0;
  };
}

// Browsers delay timers; a message to itself gives the page its turn and comes back at once.
const next_turn = in_node ? setImmediate : (() => {
  const {port1, port2} = new MessageChannel();
  let waiting = [];
  port1.onmessage = () => {
    const calls = waiting;
    waiting = [];
    for (const call of calls) call();
  };
  return (call) => {
    waiting.push(call);
    port2.postMessage(0);
  };
})();

// An import that comes back after the end of the program does not let it go on.
function import_until_end(name, call, make_result) {
  return (...values) => {
    const outer_function = called_function;
    const outer_copies = copies;
    called_function = name;
    copies = null;
    const result = make_result(call(...values));
    called_function = outer_function;
    copies?.forEach(write_back);
    copies = outer_copies;
    if (has_views && outer_function === "") end_views();
    if (has_ended) throw new ProgramEnd();
    return result;
  };
}

// What the library calls

const longest_timer = 0x7fffffff;

// Growing the memory takes long, so it grows by much.
const heap = {end: 0, step: 0x1000000};

const host_page = {
  wait(limit) {
    if (in_worker) tell_page({taken: taken_messages, forever: limit < 0 && works.size === 0});
    scheduler_rest = new Promise((resolve) => {
      let timer;
      const end_rest = () => {
        clearTimeout(timer);
        if (wake_up === end_rest) wake_up = () => {};  // the program may be in its next rest
        resolve();
      };
      wake_up = end_rest;
      if (limit === 0 || ready_tasks.length > 0) {
        next_turn(end_rest);
      } else if (limit > 0) {
        timer = setTimeout(end_rest, Math.min(Math.ceil(limit * 1000), longest_timer));
      }
    });
    return scheduler_rest;
  },

  ready_fiber() {
    return ready_tasks.shift() ?? 0;
  },

  write(handle, address, length) {
    write_output(handle, read_bytes(address, length));
  },

  clock(which) {
    // Each thread counts from its own start.
    return (which === 0 ? Date.now() : performance.timeOrigin + performance.now()) / 1000;
  },

  random(address, length) {
    const source = in_node ? node.crypto.webcrypto : crypto;
    const limit = 0x10000;
    for (let start = 0; start < length; start += limit) {
      source.getRandomValues(read_bytes(address + start, Math.min(length - start, limit)));
    }
  },

  exit(code) {
    end_program(code);
    throw new ProgramEnd();
  },

  argument(index) {
    if (in_worker) return null;
    const values = in_node ? process.argv.slice(2) : new URLSearchParams(location.search).getAll("arg");
    return values[index] ?? null;
  },

  grow_memory(size) {
    const page_size = 0x10000;
    const start = heap.end;
    const missing = start + size - memory.buffer.byteLength;
    if (missing > 0) {
      const extra = Math.max(heap.step, Math.floor(memory.buffer.byteLength / 4));
      const grow = (bytes) => {
        try {
          memory.grow(Math.ceil(bytes / page_size));
          return true;
        } catch {
          return false;
        }
      };
      if (!grow(missing + extra) && !grow(missing)) return 0;
    }
    heap.end = Math.ceil((start + size) / 16) * 16;
    return start;
  },

  set_stack(top) {
    program.stack_pointer.value = top;
  },

  called_record() {
    return called_record;
  },

  end_callback(record) {
    callbacks.get(record).record = 0;
    callbacks.delete(record);
  },

  // The offsets in the module's file of the calls that led here, the innermost first.
  call_sites(address, limit) {
    const usual_limit = Error.stackTraceLimit;
    Error.stackTraceLimit = limit;
    const places = [...new Error().stack.matchAll(/wasm-function\[\d+\]:0x([0-9a-f]+)/g)];
    Error.stackTraceLimit = usual_limit;
    const count = Math.min(places.length, limit);
    for (let i = 0; i < count; i++) {
      set_word(address + i * 8, parseInt(places[i][1], 16));
      set_word(address + i * 8 + 4, 0);
    }
    return count;
  },
};

// Workers

const most_workers = 62;  // and one more for a loop that finds no free one
const job_hook = 944;
const answer_hook = 952;

let own_number = 0;  // of this thread; the page has 0
let worker_count = -1;
let compiled_module = null;
let imports = null;  // of the module
const workers = new Map();  // by their numbers, those that run
const own_messages = [];    // from this thread to itself

function tell_page(message, transfer = []) {
  (in_node ? node.threads.parentPort : self).postMessage(message, transfer);
}

function listen(port, take) {
  if (in_node) {
    port.on("message", take);
  } else {
    port.onmessage = ({data}) => take(data);
  }
}

function start_worker(number) {
  const state = {number, worker: null, early_messages: [], sent: 0, taken: 0, jobs: 0};
  state.has_begun = new Promise((resolve) => state.tell_begun = resolve);
  workers.set(number, state);
  load_worker(state, false);
  return state;
}

// A worker runs the very script of the page. The server may be gone by now, give no answer, or have a later
// build: then the worker gets the text of the script.
function load_worker(state, from_text) {
  let patience;
  const replace = (error) => {
    clearTimeout(patience);
    if (has_ended) return;
    state.worker?.terminate();
    if (from_text) {
      do_without(state, error);
    } else {
      load_worker(state, true);
    }
  };
  const take_error = (error) => state.early_messages ? replace(error) : fail(error);
  try {
    state.worker = new_worker(from_text);
  } catch (error) {
    return replace(error);
  }
  if (in_node) {
    state.worker.on("error", take_error);
  } else {
    state.worker.onerror = take_error;
    // The first one begins with the page.
    if (!from_text && state.number > 1) patience = setTimeout(replace, 3000);
  }
  listen(state.worker, (message) => {
    if (message.begins === undefined) {
      hear_worker(state, message);
    } else if (message.begins === String($script)) {
      clearTimeout(patience);
      state.tell_begun(true);
      state.worker.postMessage({module: compiled_module, number: state.number, count: worker_count});
    } else {
      replace();
    }
  });
}

function new_worker(from_text) {
  const text = `(${$script}).call(this);`;
  if (in_node) {
    const options = {eval: from_text, resourceLimits: {stackSizeMb: 64}};
    return new node.threads.Worker(from_text ? text : script_address, options);
  }
  const text_address = () => URL.createObjectURL(new Blob([text], {type: "text/javascript"}));
  return new Worker(from_text ? text_address() : script_address);
}

// The first worker takes the place of later ones that the page refuses.
function do_without({number, early_messages, tell_begun}, error) {
  if (number > 1) {
    workers.set(number, workers.get(1));
    early_messages.forEach(send_to_worker);
  } else if (in_node) {
    fail(error);
  } else {
    tell_begun(false);
  }
}

const host_workers = {
  thread() {
    return own_number;
  },

  // The first question starts the first worker, to see whether the page may.
  worker_count() {
    if (worker_count < 0) {
      const processors = in_node
        ? node.system.availableParallelism?.() ?? node.system.cpus().length
        : navigator.hardwareConcurrency;
      worker_count = Math.min(processors || 1, most_workers);
      start_worker(1);
    }
    return worker_count;
  },

  // Without an idle worker, one is free that has taken all messages and waits, even if a task of it is not
  // done: others may be what it waits for.
  free_worker(after) {
    const count = host_workers.worker_count();
    const find = (is_free) => {
      for (let number = after + 1; number <= count; number++) {
        if (!workers.has(number) || is_free(workers.get(number))) return number;
      }
      return 0;
    };
    return find(({jobs}) => jobs === 0) || find(({sent, taken}) => sent === taken);
  },

  // What stands below the program's own stack is free.
  send_memory(thread) {
    const stack = program.stack_pointer.value;
    const start = stack < program.heap_start.value ? stack : 0;
    const bytes = read_bytes(start, heap.end - start).slice();
    send_to_worker({thread, bytes, place: {start, stack, page_block: block}});
  },

  send(thread, hook, address, length) {
    const message = {thread, hook, bytes: read_bytes(address, length).slice()};
    if (thread === own_number) {
      own_messages.push(message);
    } else if (in_worker) {
      tell_page(message, [message.bytes.buffer]);
    } else {
      send_to_worker(message);
    }
  },
};

// Where the page refuses all workers, the program does all work itself.
async function try_workers() {
  if (host_workers.worker_count() === 0 || await workers.get(1).has_begun) return;
  workers.clear();
  worker_count = 0;
}

function send_to_worker(message) {
  const state = workers.get(message.thread) ?? start_worker(message.thread);
  state.sent++;
  if (Math.abs(message.hook) === job_hook) state.jobs++;
  if (state.early_messages) {
    state.early_messages.push(message);
  } else {
    post(state, message);
  }
}

function post({worker}, message) {
  if (in_node) worker.ref();
  worker.postMessage(message, [message.bytes.buffer]);
}

function hear_worker(state, message) {
  if (has_ended) return;
  if (message.handle !== undefined) {
    write_output(message.handle, message.bytes);
  } else if (message.exit !== undefined) {
    end_program(message.exit);
  } else if (message.is_ready) {
    state.early_messages.forEach((early) => post(state, early));
    state.early_messages = null;
  } else if (message.taken !== undefined) {
    state.taken = message.taken;
    wake_up();
    // Who waits for ever does not keep the program alive.
    if (in_node && message.forever && state.taken === state.sent) state.worker.unref();
  } else {
    if (message.hook === answer_hook) state.jobs--;
    if (message.thread === 0) {
      take_message(message);
    } else {
      send_to_worker(message);
    }
  }
}

// Hands a message to the program, whose function for it stands in a word of the block.
function take_message({hook, bytes}) {
  if (has_ended) return;
  try {
    on_other_stack(() => {
      const address = allocate(bytes.length);
      read_bytes(address, bytes.length).set(bytes);
      program.functions.get(word_at(block + hook))(BigInt(address), BigInt(bytes.length));
    });
    wake_up();
  } catch (error) {
    fail(error);
  }
}

// A loop whose variables cannot travel runs in a copy of the page's memory, beside the worker's own program.
const copy = {program: null, memory: null, block: 0, heap_end: 0};

function take_memory(bytes, {start, stack, page_block}) {
  copy.program ??= new WebAssembly.Instance(compiled_module, {host: imports}).exports;
  copy.memory = copy.program.memory;
  const end = start + bytes.length;
  const missing = end - copy.memory.buffer.byteLength;
  if (missing > 0) copy.memory.grow(Math.ceil(missing / 0x10000));
  const all = new Uint8Array(copy.memory.buffer);
  all.set(bytes, start);
  all.fill(0, end, Math.max(end, copy.heap_end));
  copy.program.stack_pointer.value = stack;
  copy.block = page_block;
  copy.heap_end = end;
}

function change_program() {
  const other = {...copy};
  Object.assign(copy, {program, memory, block, heap_end: heap.end});
  ({program, memory, block, heap_end: heap.end} = other);
}

function take_in_copy({hook, bytes}) {
  change_program();
  is_running = true;  // on the stack where the page has called the loop
  take_message({hook: -hook, bytes});
  is_running = false;
  change_program();
}

function take_from_page(message) {
  if (message.place) {
    take_memory(message.bytes, message.place);
  } else if (message.hook < 0) {
    take_in_copy(message);
  } else {
    take_message(message);
  }
  taken_messages++;
}

// What a worker needs to begin comes first, then what is sent to the program.
let taken_messages = 0;

function first_message() {
  tell_page({begins: String($script)});
  return new Promise((resolve) => {
    let take = (first) => {
      take = take_from_page;
      resolve(first);
    };
    listen(in_node ? node.threads.parentPort : self, (message) => take(message));
  });
}

// Loading

// The scripts of blocks with functions that workers never call run on the page alone.
function needs_page() {
  if (in_worker) throw new Error("workers have no page");
}

// The script of a block could not run. In a worker nobody may need it.
function give_up_block(error) {
  if (!in_worker) fail(error);
}

async function load_module(file) {
  if (in_node) return node.files.readFileSync(node.path.join(__dirname, file));
  const address = new URL(encodeURIComponent(file), script_address);
  if (address.protocol === "file:") {
    throw new Error(`browsers load ${file} only from a web server, not from the disk; ` +
      '"python3 -m http.server" in its folder starts one');
  }
  const response = await fetch(address).catch(() => null);
  if (!response?.ok) throw new Error(`cannot load ${file}`);
  return response.arrayBuffer();
}

function packed_reader(bytes) {
  let place = 0;
  return {
    number() {
      let result = 0;
      for (let factor = 1;; factor *= 128) {
        const byte = bytes[place++];
        result += (byte & 127) * factor;
        if (byte < 128) return result;
      }
    },
    take(count) {
      place += count;
      return bytes.subarray(place - count, place);
    },
    rest: () => bytes.subarray(place),
    is_at_end: () => place === bytes.length,
  };
}

async function inflate(bytes) {
  if (in_node) return node.zlib.inflateRawSync(bytes);
  const stream = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("deflate-raw"));
  return new Uint8Array(await new Response(stream).arrayBuffer());
}

// The start of the program's memory: its bytes and where they belong.
async function read_data(module) {
  const [sparse] = WebAssembly.Module.customSections(module, "data_sparse");
  if (sparse) {
    const reader = packed_reader(new Uint8Array(sparse));
    const runs = [];
    let address = reader.number();
    while (!reader.is_at_end()) {
      address += reader.number();
      const bytes = reader.take(reader.number());
      runs.push({address, bytes});
      address += bytes.length;
    }
    return runs;
  }
  const [packed] = WebAssembly.Module.customSections(module, "data_packed");
  const reader = packed_reader(new Uint8Array(packed));
  const address = reader.number();
  const size = reader.number();
  const check = reader.number();
  const bytes = reader.rest().slice();
  const check_factor = 1000003;
  const mask_factor = 69069;
  const mix = (limit) => {
    const sum = (size % limit) * check_factor + (bytes.length % limit) * mask_factor;
    return sum % limit - sum % 2 + 1;
  };
  if (mix(2 ** 30) !== check) throw new Error("the module's data is damaged");
  const seed = mix(2 ** 24);
  for (let i = 0; i < bytes.length; i++) {
    bytes[i] ^= Math.floor((i + seed) * mask_factor % 2 ** 24 / 2 ** 16);
  }
  return [{address, bytes: await inflate(bytes)}];
}

// The imports by their numbers: the function's name, its script and the kind of what that gives.
const functions = {};

let is_loaded = false;
queueMicrotask(() => {
  if (!is_loaded) fail(new Error("the script of a block ends with 'return', so the program cannot start"));
});

// `waiting` has the numbers of those that wait.
async function run_program(file, waiting) {
  is_loaded = true;
  if (has_ended) return;
  try {
    if (in_worker) {
      ({module: compiled_module, number: own_number, count: worker_count} = await first_message());
    } else {
      compiled_module = await WebAssembly.compile(await load_module(file));
    }
    const module = compiled_module;
    imports = {};
    for (const {name} of WebAssembly.Module.imports(module)) {
      const [title, script, kind] = functions[name] ??
        ["", () => { throw new Error("workers cannot call the page"); }, ""];
      imports[name] = waiting.includes(Number(name))
        ? import_until_end(title, waiting_import(title, script, maker_of(kind)), (result) => result)
        : import_until_end(title, script, maker_of(kind));
    }
    const data = await read_data(module);
    // A script in the head of the page can be ready before the page is.
    if (!in_node && !in_worker && document.readyState === "loading") {
      await new Promise((resolve) => addEventListener("DOMContentLoaded", resolve));
    }
    program = (await WebAssembly.instantiate(module, {host: imports})).exports;
    memory = program.memory;
    heap.end = program.heap_start.value;
    for (const {address, bytes} of data) read_bytes(address, bytes.length).set(bytes);
    if (program.state) {
      block = program.state();
      other_stacks.scheduler = allocate(stack_size);
      other_stacks.callbacks = allocate(stack_size);
    }
    if (in_worker) return await run_to_end(program.start_worker);
    if (in_node) {
      process.on("beforeExit", () => fail(new Error("every task is waiting")));
    }
    if (!in_node && program.start_worker) await try_workers();
    await run_to_end(program.start);
  } catch (error) {
    fail(error);
  }
}

return {functions, run_program, needs_page, give_up_block, page: host_page, workers: host_workers, read_text,
        read_list, read_array, read_copy, read_handle, read_callback};
})();
