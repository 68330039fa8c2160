import { measureBridge } from '../bench/bridge.ts';
import { measureComposer } from '../bench/composer.ts';
import { measureConversation } from '../bench/conversation.ts';
import { measureDiagrams } from '../bench/diagrams.ts';
import { measureDownload } from '../bench/download.ts';
import { endAll } from '../bench/endings.ts';
import type { Figure } from '../bench/figures.ts';
import { measureFrame } from '../bench/frame.ts';
import { measureLasting } from '../bench/lasting.ts';
import { measureMemory } from '../bench/memory.ts';
import { measurePlayground } from '../bench/playground.ts';
import { measureRelease } from '../bench/release.ts';
import { measureSearch } from '../bench/search.ts';
import { measureSessionList } from '../bench/session-list.ts';
import { measureSessions } from '../bench/sessions.ts';
import { measureLongStart, measureStart } from '../bench/start.ts';
import { measureKeptRuntimes, measureTurns } from '../bench/turns.ts';
import { measureTypedMessages } from '../bench/typed-message.ts';
import { measureWindowState } from '../bench/window-state.ts';
import { measureWorking } from '../bench/working.ts';
import { prepareApplication } from './prepare.ts';

// `npm run bench -- [word]` runs all benchmarks, or only those whose name contains the word.
const benchmarks: Record<string, () => Promise<Figure[]>> = {
  start: measureStart,
  'long-start': measureLongStart,
  bridge: measureBridge,
  memory: measureMemory,
  lasting: measureLasting,
  sessions: measureSessions,
  search: measureSearch,
  'session-list': measureSessionList,
  turns: measureTurns,
  'typed-message': measureTypedMessages,
  runtimes: measureKeptRuntimes,
  composer: measureComposer,
  conversation: measureConversation,
  'window-state': measureWindowState,
  working: measureWorking,
  frame: measureFrame,
  playground: measurePlayground,
  diagrams: measureDiagrams,
  download: measureDownload,
  release: measureRelease,
};
const [word = ''] = process.argv.slice(2);

/** A benchmark that takes longer counts as failed, because it probably hangs. */
const LIMIT_MINUTES = 10;

let isInterrupted = false;
let abandon = (_reason: unknown) => {};
process.on('uncaughtException', (error) => abandon(error));
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => {
    isInterrupted = true;
    abandon(`Ended by ${signal}`);
  });
}

await prepareApplication();
printRow('', 'ours', 'bare', 'ratio', 'aim', '');
const failed: string[] = [];
const durations: string[] = [];
for (const [name, measure] of Object.entries(benchmarks)) {
  if (isInterrupted || !name.includes(word)) continue;
  const start = performance.now();
  await attempt(name, async () => (await measure()).forEach(print));
  await attempt(`the end of ${name}`, endAll);
  durations.push(`${name} ${Math.round((performance.now() - start) / 1000)} s`);
}
console.log(`\nTook: ${durations.join(', ')}`);
if (failed.length > 0) console.error(`Failed: ${failed.join(', ')}`);
process.exit(failed.length > 0 || isInterrupted ? 1 : 0);

/** Runs a step. If it fails or hangs, prints the error and continues, so that the next steps still run. */
async function attempt(name: string, step: () => Promise<void>): Promise<void> {
  const abandoned = new Promise<never>((_, reject) => (abandon = reject));
  const limit = setTimeout(abandon, LIMIT_MINUTES * 60_000, `Not finished after ${LIMIT_MINUTES} minutes`);
  try {
    await Promise.race([step(), abandoned]);
  } catch (error) {
    console.error(`${name} failed:`, error);
    failed.push(name);
  } finally {
    clearTimeout(limit);
  }
}

function print({ name, unit, ours, bare, aim, basis }: Figure): void {
  const format = (value: number) =>
    `${value.toLocaleString('en', { minimumSignificantDigits: 3, maximumSignificantDigits: 3 })} ${unit}`;
  const ratio = bare ? ours / bare : undefined;
  const isMet = aim !== undefined && (ratio ?? ours) <= aim;
  const verdict = aim === undefined ? '' : `${aim}${bare ? '' : ` ${unit}`.trimEnd()}${isMet ? '' : ' MISSED'}`;
  printRow(name, format(ours), bare ? format(bare) : '', ratio?.toFixed(2) ?? '', verdict, basis);
}

function printRow(name: string, ours: string, bare: string, ratio: string, aim: string, basis: string): void {
  console.log(name.padEnd(40) + ours.padStart(13) + bare.padStart(11) + ratio.padStart(8), '', aim.padEnd(13), basis);
}
