import { useEffect, useState } from 'react';
import { WorkerQueue } from '../lib/worker-queue.ts';

const KEPT_PICTURES = 100;
const TIME_LIMIT_MS = 60_000;

/** Uses a worker, because a few dozen links can take seconds to lay out and the engine cannot be interrupted. */
const painter = new WorkerQueue<string, string>(
  TIME_LIMIT_MS,
  () => new Worker(new URL('./diagram-worker.ts', import.meta.url), { type: 'module' }),
);

/**
 * Finished pictures by their code, the most recently used last. They are kept because a block is mounted again when its
 * answer ends or its session is reopened.
 */
const pictures = new Map<string, string>();

/** Returns a diagram's SVG. It is undefined until the layout is done, and empty if the code cannot be drawn. */
export function useDiagram(code: string): string | undefined {
  const [own, setOwn] = useState<{ code: string; svg: string }>();
  useEffect(() => {
    const wanted = new AbortController();
    void draw(code, wanted.signal).then((svg) => svg !== undefined && !wanted.signal.aborted && setOwn({ code, svg }));
    return () => wanted.abort();
  }, [code]);
  return own?.code === code ? own.svg : pictures.get(code);
}

async function draw(code: string, signal: AbortSignal): Promise<string | undefined> {
  const giveUp = (error: unknown) => {
    console.warn('[MarkdownMermaidBlock] The diagram could not be laid out:', error);
    return '';
  };
  const svg = pictures.get(code) ?? (await painter.ask(() => code, signal).catch(giveUp));
  if (svg === undefined) return undefined;
  pictures.delete(code);
  pictures.set(code, svg);
  const [oldest = ''] = pictures.keys();
  if (pictures.size > KEPT_PICTURES) pictures.delete(oldest);
  return svg;
}
