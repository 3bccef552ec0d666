// node run_wasi.mjs MODULE: runs a program that was compiled for WASI.
import {readFileSync} from "node:fs";
import {WASI} from "node:wasi";

const system = new WASI({version: "preview1"});
const module = await WebAssembly.compile(readFileSync(process.argv[2]));
process.exitCode = system.start(await WebAssembly.instantiate(module, system.getImportObject()));
