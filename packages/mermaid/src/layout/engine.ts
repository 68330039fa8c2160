import type { ElkNode } from 'elkjs/lib/elk-api.js';
// @ts-expect-error The package has no types for this file.
import * as engineModule from 'elkjs/lib/elk-worker.min.js';

/**
 * The object that the layout engine offers in place of a web worker. This code calls its dispatcher directly, because
 * `postMessage` would return the result only after a timer.
 */
interface EngineWorker {
  onmessage: (event: { data: { data?: ElkNode; error?: unknown } }) => void;
  dispatcher: { saveDispatch: (event: { data: object }) => void };
}

let worker: EngineWorker | undefined;

export function runLayoutSync(graph: ElkNode): ElkNode {
  if (!worker) {
    worker = new engineModule.Worker() as EngineWorker;
    ask(worker, { cmd: 'register', algorithms: ['layered'] });
  }
  const result = ask(worker, { cmd: 'layout', graph });
  if (!result) throw new Error('The layout did not return synchronously');
  return result;
}

function ask(engine: EngineWorker, request: object): ElkNode | undefined {
  let answer: { data?: ElkNode; error?: unknown } = {};
  // oxlint-disable-next-line unicorn/prefer-add-event-listener -- the stand-in has nothing else
  engine.onmessage = ({ data }) => (answer = data);
  engine.dispatcher.saveDispatch({ data: request });
  if (answer.error) throw answer.error;
  return answer.data;
}
