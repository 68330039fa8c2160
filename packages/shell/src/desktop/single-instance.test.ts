/*
 * Tests `claimInstance` with real processes, because its guarantees concern separate processes
 * that start, race and get killed. `start` launches the bundled program, and the JSON lines that
 * it prints collect in the shared `reports`, which the tests poll. `handOver` instead speaks to an
 * instance's socket directly, for texts and moments that the program cannot produce. After each
 * test, the children are killed and `reports` is emptied, so the tests must not run at the same
 * time.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buildSync } from 'esbuild';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';

// Each start of the application is a separate process that runs this program. It reads folders from its input, claims
// each of them and prints the results. At the input "retire" or "release", it retires or releases the instance that it
// claimed last.
const program = `
import { createInterface } from 'node:readline';
import { claimInstance } from './single-instance.ts';
const name = process.argv[2];
const report = (dir, event) => console.log(JSON.stringify({ name, dir, event }));
let claimed;
createInterface({ input: process.stdin }).on('line', async (dir) => {
  if (dir === 'retire' || dir === 'release') return claimed[dir]();
  const commandLine = { argv: [name, '漢字 "\\n'], cwd: '/' };
  const instance = await claimInstance(dir, commandLine, (other) => report(dir, other));
  claimed = instance;
  report(dir, instance ? 'runs' : 'handed over');
});
`;

const root = mkdtempSync(join(tmpdir(), 'single-instance-'));
const children: ChildProcess[] = [];
const reports: { name: string; dir: string; event: unknown }[] = [];

beforeAll(() => {
  // The children run in plain Node, so the program and the TypeScript that it imports become one
  // file. `resolveDir` makes `./single-instance.ts` resolve from this folder, although the program
  // itself is only a string.
  buildSync({
    stdin: { contents: program, resolveDir: import.meta.dirname },
    outfile: join(root, 'start.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
});
afterEach(async () => {
  // `splice(0)` empties the shared list and passes on its old items. `reports` is cleared only
  // afterwards, because dying children may still deliver lines that would otherwise count in the
  // next test.
  await Promise.all(children.splice(0).map(kill));
  reports.length = 0;
});
afterAll(() => rmSync(root, { recursive: true }));

function start(name: string) {
  const child = spawn(process.execPath, [join(root, 'start.mjs'), name], { stdio: ['pipe', 'pipe', 'inherit'] });
  children.push(child);
  createInterface({ input: child.stdout }).on('line', (line) => reports.push(JSON.parse(line)));
  // The program does not wait for one claim before it reads the next line, so several folders in
  // one call are claimed concurrently.
  return { child, claim: (...dirs: string[]) => child.stdin.write(dirs.map((dir) => `${dir}\n`).join('')) };
}

/** Sends a text to the running instance, as a second start of the application does. */
function handOver(dir: string, text: string): { sent: Promise<unknown>; answer: Promise<string> } {
  // A settled instance leaves one file in this folder, its numbered socket. The path is used
  // without a short link, so `dir` must be short enough for a socket.
  const [socket = ''] = readdirSync(join(dir, 'instance'));
  const connection = connect(join(dir, 'instance', socket), () => connection.end(text));
  let answer = '';
  connection.on('data', (data) => (answer += data));
  connection.on('error', () => undefined); // `close` follows
  const closed = new Promise<string>((resolve) => connection.on('close', () => resolve(answer)));
  // `sent` settles when the text and the end of the input have gone out, `answer` only when the
  // connection closes. An empty answer means that the instance did not accept the text.
  return { sent: once(connection, 'finish'), answer: closed };
}

async function kill(child: ChildProcess) {
  // A process that has already ended may have emitted `close` before, and waiting for it again
  // would hang.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'close'); // waits until all of the process's output has arrived
}

test.each([
  ['a short path', join(root, 'short')],
  ['a path too long for a socket', join(root, 'long-'.repeat(40))],
])('a later start hands over its command line, or takes the place of a killed one: %s', async (_, dir) => {
  const [first, second, third] = [start('first'), start('second'), start('third')];
  first.claim(dir);
  await expect.poll(() => reports).toEqual([{ name: 'first', dir, event: 'runs' }]);
  second.claim(dir);
  await expect.poll(() => reports).toHaveLength(3);
  // The two reports come from different processes, so their order is not fixed.
  expect(reports).toContainEqual({ name: 'second', dir, event: 'handed over' });
  expect(reports).toContainEqual({ name: 'first', dir, event: { argv: ['second', '漢字 "\n'], cwd: '/' } });

  // The killed process leaves its socket file `1` behind. Connections to it are refused, so the
  // second start creates `2`, and the third finds that one.
  await kill(first.child);
  second.claim(dir);
  await expect.poll(() => reports).toContainEqual({ name: 'second', dir, event: 'runs' });
  third.claim(dir);
  await expect.poll(() => reports).toContainEqual({ name: 'third', dir, event: 'handed over' });
});

test('of several simultaneous starts one runs and receives the other command lines, also after a killed one', async () => {
  const dirs = Array.from({ length: 40 }, (_, index) => join(root, `race-${index}`));
  // The first 10 folders are new. The other 30 each get a socket file from a killed instance, so
  // both ways of becoming the running instance are raced.
  const stale = dirs.slice(10);
  const killed = start('killed');
  killed.claim(...stale);
  await expect.poll(() => reports).toHaveLength(stale.length);
  await kill(killed.child);
  reports.length = 0;

  for (const { claim } of ['a', 'b', 'c', 'd'].map(start)) claim(...dirs);
  // Outcomes are strings, while received command lines are objects.
  const outcomes = () => reports.filter(({ event }) => typeof event === 'string');
  await expect.poll(outcomes).toHaveLength(4 * dirs.length);
  const winners = outcomes().filter(({ event }) => event === 'runs');
  expect(winners.map(({ dir }) => dir).toSorted()).toEqual(dirs.toSorted());
  // Four starts in 40 folders give 160 outcomes. In each folder the three losers' command lines
  // also reach the winner, which adds 120 and makes 280, or 7 for each folder.
  await expect.poll(() => reports).toHaveLength(7 * dirs.length);
});

test.each(['release', 'kill'])(
  'a start that meets an instance at its end waits for it, and then runs: %s',
  async (end) => {
    const dir = join(root, `ending-${end}`);
    const [first, second] = [start('first'), start('second')];
    first.claim(dir);
    await expect.poll(() => reports).toHaveLength(1);
    first.claim('retire');
    const late = handOver(dir, '{"argv":["late"],"cwd":"/"}');
    second.claim(dir);
    await late.sent;
    // A released instance destroys its waiting connections, and the system closes those of a
    // killed one. Either way the answer stays empty, and a waiting start tries again.
    if (end === 'release') first.claim('release');
    else await kill(first.child);
    expect(await late.answer).toBe('');
    // `slice(1)` skips the first instance's own `runs`. The exact match also shows that the late
    // command line was never passed on.
    await expect.poll(() => reports.slice(1)).toEqual([{ name: 'second', dir, event: 'runs' }]);
  },
);

test('an invalid command line is ignored', async () => {
  const dir = join(root, 'checked');
  start('first').claim(dir);
  await expect.poll(() => reports).toHaveLength(1);
  // In turn: no text, JSON that is cut off, a value that is not an object, an argument that is not
  // a string, and an `argv` that is not an array.
  for (const text of ['', '{"argv":["x"]', 'null', '{"argv":["x",1],"cwd":"/"}', '{"argv":"x","cwd":"/"}']) {
    expect(await handOver(dir, text).answer).toBe('');
  }
  expect(reports).toHaveLength(1);
});
