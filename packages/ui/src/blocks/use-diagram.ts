import { useEffect, useState } from 'react';
import { WorkerQueue } from '../lib/worker-queue.ts';

const KEPT_PICTURES = 100;
const TIME_LIMIT_MS = 60_000;

/**
 * Draws the diagrams in a worker, because a diagram with a few dozen arrows can take seconds, and only a worker can be
 * stopped in the meantime.
 */
const painter = new WorkerQueue<string, string>(
  TIME_LIMIT_MS,
  () => new Worker(new URL('./diagram-worker.ts', import.meta.url), { type: 'module' }),
);

/**
 * Finished pictures. The key is the diagram's code, and the most recently used picture is the last. They are kept
 * because a diagram is mounted again when its answer ends or its session is reopened.
 */
const pictures = new Map<string, string>();

/**
 * Returns a diagram's SVG. The result is undefined until the layout is done, and empty if the diagram cannot be drawn.
 */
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
