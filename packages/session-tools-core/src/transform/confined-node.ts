// A "node" script runs in every mode without asking the user, so it must change nothing but its output file. Two
// barriers ensure this.
//
// Node's permission flags block file access, child processes and workers. They do not block the network, signals and
// some flags of the engine. So the script also runs in a separate context, which has none of these. The script receives
// some objects from outside that context. They must not give access to the real `process` or the real globals.
//
// This is not a sandbox of the operating system. A bug in Node itself can break both barriers.

export const SCRIPT_MODULES = ['fs', 'path', 'buffer', 'zlib', 'crypto', 'url', 'readline', 'stream'];

/**
 * The program that reads the script from its standard input and runs it. All functions around the script must be in
 * strict mode, because a script could use a stack trace to get the global object from any other function. Node
 * evaluates this text inside a function that is not in strict mode. So `setImmediate` delays the program until that
 * function has ended.
 */
const RUNNER = String.raw`setImmediate(function () {
  'use strict';
  const { Console } = require('console');
  const fs = require('fs');
  const { readFileSync, writeSync } = fs;
  const { Writable } = require('stream');
  const vm = require('vm');
  const host = process;
  const source = readFileSync(0, 'utf8').replace(/^#!/, '//');

  const modules = new Map();
  for (const name of [...${JSON.stringify(SCRIPT_MODULES)}, 'readline/promises', 'stream/promises']) {
    modules.set(name, require(name));
  }
  const standInRequire = (name) => {
    const found = modules.get(String(name).replace(/^node:/, ''));
    if (!found) throw new Error("Cannot find module '" + name + "'. A script has: ${SCRIPT_MODULES.join(', ')}");
    return found;
  };

  // Node's event loop treats data in its own pipes as memory addresses, so a script must not write to them.
  const isOpen = (descriptor) => { try { return Boolean(fs.fstatSync(descriptor)); } catch { return false; } };
  const nodesOwn = new Set(Array.from({ length: 64 }, (_, index) => index + 3).filter(isOpen));
  // The permission flags check the text of a path, but the system follows its links. So Node gets paths without links.
  const { resolve } = modules.get('path');
  const { fileURLToPath } = modules.get('url');
  const { native: followLinks } = fs.realpathSync;
  const asJudged = (file) => {
    if (nodesOwn.has(file)) throw new Error('The script has not opened the descriptor ' + file);
    if (typeof file === 'number') return file;
    const path = resolve(file instanceof URL ? fileURLToPath(file) : String(file));
    try { return followLinks(path); } catch { return path; }
  };
  for (const [name, call] of Object.entries(fs)) {
    // "createReadStream" and the like stay as they are, because their streams open files with the functions replaced here.
    if (typeof call !== 'function' || !/^(?!create)[a-z]/.test(name)) continue;
    const files = /^(?:copyFile|cp|link|rename|symlink)/.test(name) ? 2 : 1;
    fs[name] = (...args) => call(...args.map((arg, index) => (index < files ? asJudged(arg) : arg)));
  }
  // The real promises work with file handles, and a script can make a handle write to any descriptor.
  const { promisify } = require('util');
  const promises = {};
  for (const name of ['access', 'appendFile', 'copyFile', 'lstat', 'mkdir', 'readFile', 'readdir', 'stat', 'writeFile']) {
    promises[name] = promisify(fs[name]);
  }
  Object.defineProperty(fs, 'promises', { value: promises });
  modules.set('fs/promises', promises);

  // The script gets these streams instead of Node's own. Those are sockets, and a script could use their class to
  // connect to any server. Only the beginning of the output is written, because nobody reads more.
  const outputTo = (descriptor) => {
    let room = 16384;
    return new Writable({
      write(chunk, _, done) {
        if (room > 0) room -= writeSync(descriptor, chunk.subarray(0, room));
        done();
      },
    });
  };
  const standIn = {
    argv: ['node', 'script.js', ...host.argv.slice(1)],
    env: {},
    stdout: outputTo(1),
    stderr: outputTo(2),
    cwd: () => host.cwd(),
    exit: (code) => host.exit(code),
    set exitCode(code) { host.exitCode = code; },
  };
  const ownConsole = new Console(standIn.stdout, standIn.stderr);
  const fail = (error) => {
    ownConsole.error(String(error?.stack ?? error).replace(/\n +at (?!.*script\.js).*/g, ''));
    host.exit(1);
  };
  host.on('uncaughtException', fail);

  standInRequire.main = { exports: {} };
  const context = vm.createContext(
    Object.assign(Object.create(null), {
      require: standInRequire, module: standInRequire.main, process: standIn, console: ownConsole,
      Buffer, URL, URLSearchParams, TextDecoder, TextEncoder, atob, btoa, setTimeout, clearTimeout, setImmediate,
    }),
    { codeGeneration: { strings: false, wasm: false } },
  );

  // Streams and the real process inherit from the same prototype. If a script replaced "emit" there, it would get the
  // real process as "this".
  const emitter = Object.getOwnPropertyDescriptors(require('events').prototype);
  Object.setPrototypeOf(host, Object.create(null, emitter));
  // If a script still reaches the real process or the real globals, it must find nothing useful there.
  const { builtinModules } = require('module');
  for (const name of ['kill', '_kill', '_debugProcess', 'getBuiltinModule', 'binding', '_linkedBinding', 'dlopen',
    'execve', 'mainModule', 'report', 'stdin', 'openStdin']) Reflect.deleteProperty(host, name);
  Object.defineProperties(host, { stdout: { value: standIn.stdout }, stderr: { value: standIn.stderr } });
  for (const name of [...builtinModules, 'require', 'fetch', 'WebSocket']) Reflect.deleteProperty(globalThis, name);

  try {
    const options = { filename: 'script.js', lineOffset: -1 };
    vm.runInContext('(async function () {\n' + source + '\n})', context, options)().catch(fail);
  } catch (error) {
    fail(error);
  }
});`;

/** The arguments for Node. The script's own arguments come after them. */
export function confinedNodeArguments(readableFolder: string, outputPath: string): string[] {
  return [
    process.allowedNodeEnvironmentFlags.has('--permission') ? '--permission' : '--experimental-permission',
    // Each path is granted only once, because Node 20 crashes if a path is granted twice.
    `--allow-fs-read=${readableFolder}`,
    `--allow-fs-write=${outputPath}`,
    // Forbids `eval` and `new Function` outside the script's context. The script receives some functions from there.
    // Without this option, it could use the constructor of such a function to run its own code there.
    '--disallow-code-generation-from-strings',
    // Makes the built-in prototypes outside the script's context read-only. Without this option, a script could add a
    // getter to `Object.prototype` there, and the getter would receive Node's own objects.
    '--frozen-intrinsics',
    '--no-warnings',
    '--eval',
    RUNNER,
    '--',
  ];
}
