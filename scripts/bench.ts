import { measureBridge } from '../bench/bridge.ts';
import { measureConversation } from '../bench/conversation.ts';
import { measureComposer } from '../bench/composer.ts';
import { measureDiagrams } from '../bench/diagrams.ts';
import { measureDownload } from '../bench/download.ts';
import { endAll } from '../bench/endings.ts';
import type { Figure } from '../bench/figures.ts';
import { measureFrame } from '../bench/frame.ts';
import { measureMemory } from '../bench/memory.ts';
import { measurePlayground } from '../bench/playground.ts';
import { measureRelease } from '../bench/release.ts';
import { measureSessionList } from '../bench/session-list.ts';
import { measureSearch } from '../bench/search.ts';
import { measureSessions } from '../bench/sessions.ts';
import { measureStart } from '../bench/start.ts';
import { measureKeptRuntimes, measureTurns } from '../bench/turns.ts';
import { measureWindowState } from '../bench/window-state.ts';
import { prepareApplication } from './prepare.ts';

// npm run bench -- [word]: runs the benchmarks whose name contains the word.
const benchmarks: Record<string, () => Promise<Figure[]>> = {
  start: measureStart,
  bridge: measureBridge,
  memory: measureMemory,
  sessions: measureSessions,
  search: measureSearch,
  'session-list': measureSessionList,
  turns: measureTurns,
  runtimes: measureKeptRuntimes,
  composer: measureComposer,
  conversation: measureConversation,
  'window-state': measureWindowState,
  frame: measureFrame,
  playground: measurePlayground,
  diagrams: measureDiagrams,
  download: measureDownload,
  release: measureRelease,
};
const [word = ''] = process.argv.slice(2);

const interrupted = new Promise<never>((_, reject) => {
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => reject(new Error(`Ended by ${signal}`)));
});

await prepareApplication();
printRow('', 'ours', 'bare', 'ratio', '');
for (const [name, measure] of Object.entries(benchmarks)) {
  if (!name.includes(word)) continue;
  try {
    for (const figure of await Promise.race([measure(), interrupted])) print(figure);
  } finally {
    await endAll();
  }
}
process.exit();

function print({ name, unit, ours, bare, basis }: Figure): void {
  const format = (value: number) =>
    `${value.toLocaleString('en', { minimumSignificantDigits: 3, maximumSignificantDigits: 3 })} ${unit}`;
  printRow(name, format(ours), bare ? format(bare) : '', bare ? (ours / bare).toFixed(2) : '', basis);
}

function printRow(name: string, ours: string, bare: string, ratio: string, basis: string): void {
  console.log(name.padEnd(30) + ours.padStart(10) + bare.padStart(15) + ratio.padStart(8), ` ${basis}`);
}
