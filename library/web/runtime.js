"use strict";

// Runs a program that was compiled to WebAssembly, on a page or in Node.js.
//
// The program cannot keep its stack while it waits. Its functions come back early instead: `state` of
// its block tells so. It is entered again, in the same way, when it is to go on. Tasks are run by its
// function `resume`.

const in_node = typeof process === "object" && Boolean(process.versions?.node);
const node = in_node ? {
  crypto: require("crypto"),
  files: require("fs"),
  path: require("path"),
  zlib: require("zlib"),
} : null;
const script_address = in_node ? "" : document.currentScript.src;

const State = {running: 0, unwinding: 1, rewinding: 2};

// Words of the program's block, and of its objects.
const Block = {stack_limit: 600, state: 696, current_task: 1024};
const Text = {size: 16, data: 40};
const List = {count: 24, data: 40};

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
  if (in_node) process.exit(code);
  page_output.end_line();
  document.documentElement.dataset.exit = code;
}

function fail(error) {
  if (has_ended || error instanceof ProgramEnd) return;
  const is_overflow = error instanceof RangeError && /call stack/i.test(error.message);
  write_message(`failure: ${is_overflow ? "stack overflow" : error?.message ?? error}`);
  end_program(101);
}

// Output

// Texts arrive in pieces that may end inside a character.
const page_output = {
  decoder: new TextDecoder(),
  place: null,
  write(bytes) {
    if (!this.place) {
      this.place = document.createElement("pre");
      document.body.append(this.place);
    }
    this.place.append(this.decoder.decode(bytes, {stream: true}));
  },
  end_line() {
    if (this.place) this.place.append(this.decoder.decode());
  },
};

const console_output = {
  decoder: new TextDecoder(),
  line: "",
  write(bytes) {
    const lines = (this.line + this.decoder.decode(bytes, {stream: true})).split("\n");
    this.line = lines.pop();
    for (const line of lines) console.error(line);
  },
};

function write_message(text) {
  if (in_node) {
    write_file(2, new TextEncoder().encode(text + "\n"));
  } else {
    console.error(text);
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

// Values of the program and of the script. Addresses and handles are numbers; 0 stands for null.

function word_at(address) {
  return new DataView(memory.buffer).getUint32(address, true);
}

function set_word(address, value) {
  new DataView(memory.buffer).setUint32(address, value, true);
}

function read_bytes(address, length) {
  return new Uint8Array(memory.buffer, address, length);
}

function read_text(address) {
  if (address === 0) return null;
  return new TextDecoder().decode(read_bytes(word_at(address + Text.data), word_at(address + Text.size)));
}

function read_list(address, View) {
  if (address === 0) return null;
  return new View(memory.buffer, word_at(address + List.data), word_at(address + List.count));
}

function make_text(value) {
  if (value === null || value === undefined) return 0;
  const bytes = new TextEncoder().encode(String(value));
  return on_other_stack(() => {
    const address = program.allocate(bytes.length + 1);
    read_bytes(address, bytes.length).set(bytes);
    const text = program.make_string(address, bytes.length);
    program.free(address);
    return text;
  });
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

// A function of the program for the page. `kinds` has a letter for each parameter: a text, a handle or
// a number.
const callbacks = new Map();

function read_callback(slot, kinds) {
  if (slot === 0) return null;
  let callback = callbacks.get(slot);
  if (!callback) {
    callback = (...values) => call_program(slot, kinds, values);
    callbacks.set(slot, callback);
  }
  return callback;
}

function call_program(slot, kinds, values) {
  if (has_ended) return undefined;
  const texts = [];
  try {
    return on_other_stack(() => {
      const words = Array.from(kinds, (kind, i) => {
        if (kind === "h") return make_handle(values[i]);
        if (kind === "n") return Number(values[i]);
        const text = new TextEncoder().encode(String(values[i] ?? ""));
        const address = program.allocate(text.length + 1);
        texts.push(address);
        read_bytes(address, text.length + 1).set(text);
        read_bytes(address + text.length, 1)[0] = 0;
        return address;
      });
      const result = program.functions.get(slot)(...words);
      for (const address of texts) program.free(address);
      return result;
    });
  } catch (error) {
    if (is_running) throw error;  // the page called back at once: the program itself ends
    fail(error);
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
  const limit = word_at(block + Block.stack_limit);
  program.stack_pointer.value = low + stack_size;
  set_word(block + Block.stack_limit, low + stack_reserve);
  is_running = true;
  const result = run();
  is_running = false;
  program.stack_pointer.value = top;
  set_word(block + Block.stack_limit, limit);
  return result;
}

function on_other_stack(run) {
  return is_running || block === 0 ? run() : on_stack(other_stacks.callbacks, run);
}

// Whether the program came back before its end.
function enter(run) {
  is_running = true;
  run();
  is_running = false;
  if (block === 0 || word_at(block + Block.state) !== State.unwinding) return false;
  set_word(block + Block.state, State.running);
  return true;
}

async function run_to_end(entry) {
  let is_waiting = enter(entry);
  while (is_waiting) {
    // Others run until the program itself can go on.
    const schedule = () => on_stack(other_stacks.scheduler, program.resume);
    while (enter(schedule)) {
      await scheduler_rest;
      if (has_ended) return;
      set_word(block + Block.state, State.rewinding);
    }
    set_word(block + Block.state, State.rewinding);
    is_waiting = enter(entry);
  }
}

// Waiting

// The work of the page for each task that waits for it, and the tasks whose work is done.
const works = new Map();
const ready_tasks = [];

let scheduler_rest = null;  // while the scheduler waits, the end of its rest
let wake_up = () => {};

// An import of the program that waits. It is called a second time, when its work is done, to give the
// result.
function waiting_import(call) {
  return (...values) => {
    if (word_at(block + Block.state) === State.rewinding) {
      set_word(block + Block.state, State.running);
      if (scheduler_rest) {
        scheduler_rest = null;
        return 0;
      }
      const task = word_at(block + Block.current_task);
      const {result} = works.get(task);
      works.delete(task);
      return result;
    }
    const promise = call(...values);
    if (!scheduler_rest) {
      const task = word_at(block + Block.current_task);
      const work = {result: 0};
      works.set(task, work);
      promise.then((result) => {
        work.result = result;
        ready_tasks.push(task);
        wake_up();
      }).catch(fail);
    }
    set_word(block + Block.state, State.unwinding);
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

// What the library calls

const longest_timer = 0x7fffffff;

function host_wait(limit) {
  scheduler_rest = new Promise((resolve) => {
    let timer;
    wake_up = () => {
      clearTimeout(timer);
      wake_up = () => {};
      resolve();
    };
    if (limit === 0 || ready_tasks.length > 0) {
      next_turn(wake_up);
    } else if (limit > 0) {
      timer = setTimeout(wake_up, Math.min(Math.ceil(limit * 1000), longest_timer));
    }
  });
  return scheduler_rest;
}

function host_ready_fiber() {
  return ready_tasks.shift() ?? 0;
}

function host_write(handle, address, length) {
  const bytes = read_bytes(address, length);
  if (in_node) {
    write_file(handle, bytes);
  } else if (handle === 1) {
    page_output.write(bytes);
  } else {
    console_output.write(bytes);
  }
}

function host_clock(which) {
  return (which === 0 ? Date.now() : performance.now()) / 1000;
}

function host_random(address, length) {
  const source = in_node ? node.crypto.webcrypto : crypto;
  const limit = 0x10000;
  for (let start = 0; start < length; start += limit) {
    source.getRandomValues(read_bytes(address + start, Math.min(length - start, limit)));
  }
}

function host_exit(code) {
  end_program(code);
  throw new ProgramEnd();
}

function host_argument(index) {
  const values = in_node ? process.argv.slice(2) : new URLSearchParams(location.search).getAll("arg");
  return values[index] ?? null;
}

// Growing the memory takes long, so it grows by much.
const heap = {end: 0, step: 0x1000000};

function host_grow_memory(size) {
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
}

function host_set_stack(top) {
  program.stack_pointer.value = top;
}

// The offsets in the module's file of the calls that led here, the innermost first.
function host_call_sites(address, limit) {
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
}

// Loading

async function load_module(file) {
  if (in_node) return node.files.readFileSync(node.path.join(__dirname, file));
  const response = await fetch(new URL(encodeURIComponent(file), script_address));
  if (!response.ok) throw new Error(`cannot load ${file}`);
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

// `functions` has the imports by their numbers, `waiting` the numbers of those that wait.
async function run_program(file, functions, waiting) {
  try {
    const module = await WebAssembly.compile(await load_module(file));
    const imports = {...functions};
    for (const number of waiting) imports[number] = waiting_import(functions[number]);
    const data = await read_data(module);
    program = (await WebAssembly.instantiate(module, {host: imports})).exports;
    memory = program.memory;
    heap.end = program.heap_start.value;
    for (const {address, bytes} of data) read_bytes(address, bytes.length).set(bytes);
    if (program.state) {
      block = program.state();
      other_stacks.scheduler = program.allocate(stack_size);
      other_stacks.callbacks = program.allocate(stack_size);
    }
    if (in_node) {
      process.on("beforeExit", () => fail(new Error("every task is waiting")));
    }
    await run_to_end(program.start);
  } catch (error) {
    fail(error);
  }
}
