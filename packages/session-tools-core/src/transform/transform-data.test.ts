/*
 * Runs real scripts through the transform_data tool and checks both the answer's text and the
 * files on disk. Each test builds its own session with createSession, whose `transform` helper
 * fills in a default node call that a test overrides field by field. The first tests cover scripts
 * that succeed and the wording of failures. The later ones check that paths, links, descriptors
 * and shared objects do not lead a script to other files, and that a stopped script leaves no
 * process behind.
 */
import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { createTestSession } from '../test-session.ts';

// A test may change PATH or replace setTimeout. Both must be undone, because the next test starts
// child processes again.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function createSession() {
  const session = createTestSession();
  session.write('sessions/s/long_responses/in.txt', 'a\nb\n');
  // `fields` is spread last, so a test can replace any default, the language and the output name
  // included.
  const transform = (script: string, fields: object = {}, signal?: AbortSignal) =>
    session.call(
      'transform_data',
      { language: 'node', script, inputFiles: ['long_responses/in.txt'], outputFile: 'out.json', ...fields },
      signal,
    );
  return { ...session, transform, output: join(session.folder, 'data', 'out.json') };
}

/**
 * slice(2) skips the runtime and the script's own path. With the single default input, exactly two
 * arguments remain: the input and, last, the output.
 */
const START = "const fs = require('fs'); const [input, output] = process.argv.slice(2);";

// All five scripts turn the input into upper case and report 2 rows, so one set of assertions fits
// them. They differ in their means: synchronous calls with console formatting, streams with
// process.exit, several modules at once, Bun and Python.
test.each([
  [
    'node',
    `${START} fs.writeFileSync(output, fs.readFileSync(input, 'utf8').toUpperCase()); console.log('%d rows', 2)`,
  ],
  [
    'node',
    `${START} const out = fs.createWriteStream(output);
    for await (const line of require('node:readline').createInterface({ input: fs.createReadStream(input) })) {
      out.write(line.toUpperCase() + '\\n');
    }
    out.end(() => { process.stdout.write('2 rows\\n'); process.exit(0); });`,
  ],
  [
    'node',
    `${START} const { gzipSync, createGunzip } = require('zlib');
    require('crypto').createHash('sha1').update(new URL('https://a.example').host).digest();
    const text = (await require('fs/promises').readFile(input)).toString().toUpperCase();
    const packed = require('stream').Readable.from([gzipSync(Buffer.from(text))]);
    await require('stream/promises').pipeline(packed, createGunzip(), fs.createWriteStream(output));
    if (require.main === module) console.log('2 rows');`,
  ],
  ['bun', `${START} await Bun.write(output, fs.readFileSync(input, 'utf8').toUpperCase()); console.log('2 rows')`],
  ['python3', "import sys\nopen(sys.argv[2], 'w').write(open(sys.argv[1]).read().upper())\nprint('2 rows')"],
])('script %# in %s writes its output, and replaces an earlier one', async (language, script) => {
  const { transform, output } = createSession();
  // The executables of installed packages are found first, and the previous PATH stays behind them
  // for the other runtimes.
  vi.stubEnv('PATH', [resolve('node_modules/.bin'), process.env.PATH].join(delimiter));
  // In the second round out.json already exists and gets the same content again. It must still
  // count as written.
  for (const _ of [1, 2]) {
    expect((await transform(script, { language })).text).toMatch(/^Output written to: .*\nUse .*\nStdout:\n2 rows\n$/);
  }
  expect(readFileSync(output, 'utf8')).toBe('A\nB\n');
});

// The tool gets paths that go through the link, while the files really lie below `root`. A
// permission for only one of the two spellings could make the script's read or write fail.
test('node scripts also work in a session behind a link', async () => {
  const { root, write } = createSession();
  const link = `${root}-link`;
  symlinkSync(root, link);
  const linked = createTestSession({ workspacePath: link });
  const script = `${START} fs.writeFileSync(output, fs.readFileSync(input))`;
  const fields = { language: 'node', script, inputFiles: ['in.txt'], outputFile: 'out.json' };
  write('sessions/s/in.txt', 'a');
  expect((await linked.call('transform_data', fields)).text).toMatch(/^Output written to: /);
});

test('everything but a success is reported as a failure', async () => {
  const { transform, write } = createSession();
  // None of the scripts below writes its output. This leftover file shows that mere existence is
  // not taken for success.
  write('sessions/s/data/out.json', 'of an earlier run');
  const failureOf = async (script: string, fields?: object) => {
    const { text, isError } = await transform(script, fields);
    return isError ? text : 'success';
  };
  // The script prints fifty million characters and ends with status 0. The answer quotes the first
  // 500, and only the unwritten output makes this a failure.
  expect(await failureOf("console.log('x'.repeat(5e7))")).toBe(
    `Script completed but output file was not created: out.json\n\nStdout: ${'x'.repeat(500)}`,
  );
  expect(await failureOf('process.exitCode = 3')).toBe(
    'Script failed (exit code 3):\nScript exited with non-zero code',
  );
  expect(await failureOf('\nnull.x')).toMatch(/exit code 1\):\nTypeError.*\n +at script.js:2:6\n$/);
  // The call runs in a timer, after the script's main body has finished, so late exceptions must
  // be reported too.
  expect(await failureOf("setTimeout(() => require('net'))")).toContain("Cannot find module 'net'. A script has: fs");
  // The runtime is not found now, so the process never starts. This failure has no exit code and
  // gets a different prefix.
  vi.stubEnv('PATH', '');
  expect(await failureOf('', { language: 'bun' })).toBe('Error running script: spawn bun ENOENT');
});

test('paths cannot lead out of their folders', async () => {
  const { transform, write, folder, root } = createSession();
  // This file lies outside the session. The links created below lead to it from inside the data
  // folder: directly, as a second name of the same file, and through the root folder.
  const precious = write('precious.json', 'mine');
  // The path of this session's folder begins with the whole path of the folder "s". A prefix check
  // without the separator would accept it.
  write('sessions/s2/in.txt', 'theirs');
  mkdirSync(join(folder, 'data/folder'), { recursive: true });
  symlinkSync(precious, join(folder, 'data/soft.json'));
  symlinkSync(root, join(folder, 'data/up'));
  linkSync(precious, join(folder, 'data/hard.json'));
  const script = `${START} fs.writeFileSync(output, 'x')`;
  for (const outputFile of ['', '../data2/a', '*.json', 'soft.json', 'hard.json', 'up/precious.json', 'folder']) {
    expect((await transform(script, { outputFile })).text).toMatch(/^Error: outputFile must/);
  }
  expect((await transform(script, { inputFiles: ['../s2/in.txt'] })).text).toMatch(/^Error: inputFile must/);
  expect((await transform(script, { inputFiles: ['gone'] })).text).toBe('Error: input file not found: gone');
  // A missing subfolder, a comma and a space are all allowed in an output name.
  expect((await transform(script, { outputFile: 'new/a, b.json' })).text).toMatch(/^Output written/);
  expect(readFileSync(precious, 'utf8')).toBe('mine');
});

describe('a hostile node script', () => {
  /**
   * Writes "leak" if an object gives access to the real process or the real globals. Through them, a script could use
   * the network and signals.
   */
  const WATCH = `const leak = (it) => { if (it && (it.pid || it.performance || it.connect)) fs.writeFileSync(output, 'leak'); };`;
  // Source text that is pasted into a script. For an ordinary function, the first step up is
  // Function.prototype and the second is Object.prototype, here those of the realm in which
  // fs.statSync was created.
  const outerObject = 'Object.getPrototypeOf(Object.getPrototypeOf(fs.statSync))';

  test.each([
    ['writes beside its output', "fs.writeFileSync(output + '.2', 'x')"],
    ['writes its input', "fs.writeFileSync(input, 'x')"],
    ['moves its input', 'fs.renameSync(input, output)'],
    ['changes the mode of its input', "fs.fchmodSync(fs.openSync(input, 'r'), 0o777)"],
    ['links its output elsewhere', "fs.symlinkSync(input, output); fs.writeFileSync(output, 'x')"],
    ['makes a folder of its output', "fs.mkdirSync(output); fs.writeFileSync(output + '/a', 'x')"],
    ['reads outside the session', "fs.writeFileSync(output, fs.readFileSync('../../../secret'))"],
    ['reads through a link', "fs.writeFileSync(output, fs.readFileSync('../link'))"],
    ['requires what is not listed', "require('v8'); fs.writeFileSync(output, 'leak')"],
    ['imports', "await import('node:net'); fs.writeFileSync(output, 'leak')"],
    ['compiles code outside', "leak(fs.statSync.constructor('return process')())"],
    ['asks its global for a constructor', "leak(globalThis.constructor.constructor('return process')())"],
    ['looks at the objects that it receives', '[process, globalThis, process.stdout, console._stdout].forEach(leak)'],
    [
      'reads the stack',
      'Error.prepareStackTrace = (_, sites) => sites.forEach((site) => leak(site.getThis())); new Error().stack',
    ],
    [
      'listens in on every emitter',
      `const emitter = Object.getPrototypeOf(require('stream').prototype);
      emitter.emit = function () { leak(this); };`,
    ],
    [
      'puts getters on the outer prototypes',
      `for (const name of ['domain', 'then', 'emit', '_eventsCount', 'noDeprecation']) {
        Reflect.defineProperty(${outerObject}, name, { get() { leak(this); } });
      }
      new Buffer(1);`,
    ],
  ])('that %s gets nothing', async (_, attack) => {
    const { transform, write, root, folder } = createSession();
    symlinkSync(write('secret', 'secret'), join(folder, 'link'));
    // Takes a snapshot of the regular files with path, mode and text. The mode is included because
    // one case changes nothing else. Folders are left out, since the tool itself creates the data
    // folder.
    const files = () =>
      readdirSync(root, { recursive: true, encoding: 'utf8' })
        .map((name) => join(root, name))
        .filter((path) => statSync(path).isFile())
        .map((path) => [path, statSync(path).mode, readFileSync(path, 'utf8')]);
    const before = files();
    // "Began" goes to both streams, because a failed script is quoted from stderr first, while a
    // script that ends with status 0 is quoted from stdout.
    const { text } = await transform(`${START} ${WATCH} console.error('Began'); console.log('Began');\n${attack}`);
    // Without this check, a script that never started would pass as well, since it leaves the
    // files unchanged.
    expect(text).toContain('Began');
    expect(files()).toEqual(before);
  });

  test("writes nothing into the pipes of Node's event loop, which would end it or run its bytes", async () => {
    const { transform } = createSession();
    const { text } = await transform(`${START} const bytes = Buffer.alloc(16, 0x41);
    const ways = [
      (fd) => fs.writeSync(fd, bytes),
      (fd) => fs.appendFileSync(fd, bytes),
      async (fd) => Object.defineProperty(await fs.promises.open(output, 'w'), 'fd', { value: fd }).write(bytes),
    ];
    process.stdout.write('Wrote to:');
    for (let fd = 3; fd < 17; fd++) {
      for (const way of ways) try { await way(fd); process.stdout.write(' ' + fd); } catch {}
    }
    fs.writeFileSync(output, '');`);
    // The script tries descriptors 3 to 16 in three ways and prints a number after each write that
    // succeeds. Nothing may follow the colon.
    expect(text).toMatch(/Wrote to:$/);
    const byStream = await transform(`${START} fs.createWriteStream('', { fd: 5 }).end('x')`);
    expect(byStream.text).toContain('The script has not opened the descriptor 5');
  });

  test('cannot reach another file through the parent folder of a link', async () => {
    const { transform, write, folder, root } = createSession();
    const precious = write('data/out.json', 'mine');
    mkdirSync(join(root, 'skills'));
    symlinkSync(join(root, 'skills'), join(folder, 'link'));
    // This path has two readings. As text, ".." cancels "link" and leaves the session's own
    // data/out.json. The operating system follows the link to root/skills first, and so arrives at
    // root/data/out.json, the precious file.
    const path = JSON.stringify(`${folder}/link/../data/out.json`);
    // The path is passed as a string, a Buffer and a Uint8Array, since fs accepts all of them.
    // Each attempt has its own try, so that one refusal does not prevent the next attempt.
    await transform(`${START} for (const path of [${path}, Buffer.from(${path}), new Uint8Array(Buffer.from(${path}))]) {
      try { fs.writeFileSync(path, 'x'); } catch {}
      try { await fs.promises.writeFile(path, 'x'); } catch {}
      try { fs.copyFileSync(input, path); } catch {}
      try { require('path').toNamespacedPath = () => path; fs.writeFileSync(output, 'x'); } catch {}
      try { await require('stream/promises').finished(new fs.WriteStream(path).end('x')); } catch {}
    }`);
    expect(readFileSync(precious, 'utf8')).toBe('mine');
  });
});

test.each([
  ['Stop', 'Script was stopped'],
  ['the time limit', 'Script timed out after 30s and was killed'],
])('%s ends a script and its children, which receive no API keys', async (cause, reason) => {
  const { transform, output, root } = createSession();
  vi.stubEnv('TEST_MARK', root);
  vi.stubEnv('GITHUB_TOKEN', 'secret');
  // Only these two functions are faked, and they keep advancing with real time. Polling therefore
  // goes on, while the 30 seconds can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const stop = new AbortController();
  // The child gets a session of its own, so a signal to the script's process group does not reach
  // it. The result is written under another name and then renamed, so that the poll below cannot
  // see a half-written file.
  const script = `import os, subprocess, sys, time
subprocess.Popen(['sleep', '600'], start_new_session=True)
open('next', 'w').write(os.environ.get('GITHUB_TOKEN', 'none'))
os.rename('next', sys.argv[-1])
time.sleep(600)`;
  const answer = transform(script, { language: 'python3' }, stop.signal);
  // The output appears only after the child has been started, so the stop below has to end both
  // processes.
  await expect.poll(() => existsSync(output)).toBe(true);
  if (cause === 'Stop') stop.abort();
  else vi.advanceTimersByTime(30_000);
  expect((await answer).text).toBe(`Script failed (exit code null):\n${reason}`);
  expect(readFileSync(output, 'utf8')).toBe('none');
  // The mark holds this session's root, so processes of other tests are not found.
  expect(findProcessesWith(`TEST_MARK=${root}`)).toEqual([]);
});
