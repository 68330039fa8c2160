/*
 * Takes one reading of an application's memory, object counts and open resources, through a
 * debugger connection to the page, another to the main process, and the process helpers. Garbage
 * is collected before any value is read, then the separate readings are flattened into one list.
 * The names and their order are the same in each reading, so a caller can compare two readings
 * index by index.
 */
import type { CDPSession } from 'playwright-core';
import type { Inspector } from './inspector.ts';
import { memoryOf, openFilesOf, processTree } from './processes.ts';

interface Holding {
  name: string;
  unit: string;
  amount: number;
}

/**
 * Measures everything that could accumulate in the application over time. Before that, collects garbage in the page and
 * in the main process.
 */
export async function readHoldings(pid: number, main: Inspector, page: CDPSession): Promise<Holding[]> {
  // Collects several times. Some objects are only finalized by one garbage collection, and freed by the next.
  for (let pass = 0; pass < 3; pass++) {
    await Promise.all([page.send('HeapProfiler.collectGarbage'), main.send('HeapProfiler.collectGarbage')]);
  }
  const { usedSize } = await page.send('Runtime.getHeapUsage');
  const { nodes, jsEventListeners } = await page.send('Memory.getDOMCounters');
  const children = processTree(pid).slice(1);
  // `test` is the source text of a predicate. It runs in the main process, on the libuv handles
  // that Node's diagnostic report lists.
  const handles = (test: string) => main.evaluate(`process.report.getReport().libuv.filter(${test}).length`);
  const megabytes = {
    'page: heap': usedSize / 1e6,
    'browser: memory': memoryOf(children),
    'main: heap and buffers': await main.evaluate(
      '(process.memoryUsage().heapUsed + process.memoryUsage().external) / 1e6',
    ),
    'main: memory': memoryOf([pid]),
  };
  // An emitter stores a single listener as a function and several as an array, and `flatMap`
  // counts both correctly. The timer prototype is taken from a timer that is cleared at once, so
  // it counts as destroyed.
  const counts = {
    'page: nodes': nodes,
    'page: listeners': jsEventListeners,
    'main: listeners': await main.sumOver(
      `require('node:events').prototype`,
      '(emitter) => Reflect.ownKeys(emitter._events ?? {}).flatMap((name) => emitter._events[name] ?? []).length',
    ),
    'main: timers and handles':
      (await main.sumOver(
        '((timer) => (clearTimeout(timer), Object.getPrototypeOf(timer)))(setTimeout(() => {}))',
        '(timer) => (timer._destroyed ? 0 : 1)',
      )) + (await handles(`({ type }) => type !== 'fs_event'`)),
    'main: file watchers': await handles(`({ type }) => type === 'fs_event'`),
    'main: open files': openFilesOf(pid),
    'child processes': children.length,
  };
  return [
    ...Object.entries(megabytes).map(([name, amount]) => ({ name, unit: 'MB', amount })),
    ...Object.entries(counts).map(([name, amount]) => ({ name, unit: '', amount })),
  ];
}
