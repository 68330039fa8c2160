import { TARGET_HEIGHT } from '../lib/diagram-size.ts';
import { Note } from '../ui/block-frame.tsx';

/** The approximate height that one line of code adds to a diagram, in pixels. */
const LINE_HEIGHT = 40;

/** Reserves space while a diagram is laid out, so that the text below hardly moves. */
export function DiagramPlaceholder({ code }: { code: string }) {
  const height = Math.min(code.split('\n').length * LINE_HEIGHT, TARGET_HEIGHT);
  return (
    <div className="flex flex-col justify-center" style={{ minHeight: height }}>
      <Note>Loading...</Note>
    </div>
  );
}
