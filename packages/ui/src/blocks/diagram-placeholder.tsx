import { TARGET_HEIGHT } from '../lib/diagram-size.ts';
import { Note } from '../ui/block-frame.tsx';

/** About what a line of a diagram's text adds to its picture. */
const LINE_HEIGHT = 40;

/** Keeps the room while a diagram is laid out, so that the text below hardly moves. */
export function DiagramPlaceholder({ code }: { code: string }) {
  const height = Math.min(code.split('\n').length * LINE_HEIGHT, TARGET_HEIGHT);
  return (
    <div className="flex flex-col justify-center" style={{ minHeight: height }}>
      <Note>Loading...</Note>
    </div>
  );
}
