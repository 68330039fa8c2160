/*
 * Shows a spinner, a changing word and the seconds waited. Two independent timers drive it: one
 * replaces the word every cycleMs, the other updates the seconds while counting is on. Each new
 * word is measured as it mounts, and the box around it animates to that width while the old and
 * new words cross-fade.
 */
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { AnimatePresence, motion } from 'motion/react';
import { useCallback, useEffect, useState } from 'react';

// oxfmt-ignore
const PROCESSING_MESSAGES = [
  'Thinking', 'Pondering', 'Contemplating', 'Reasoning', 'Processing', 'Computing', 'Considering', 'Reflecting',
  'Deliberating', 'Cogitating', 'Ruminating', 'Musing', 'Working on it', 'On it', 'Crunching', 'Brewing',
  'Connecting dots', 'Mulling it over', 'Deep in thought', 'Hmm', 'Let me see', 'One moment', 'Hold on', 'Bear with me',
  'Just a sec', 'Hang tight', 'Getting there', 'Almost', 'Working', 'Busy busy', 'Whirring', 'Churning', 'Percolating',
  'Simmering', 'Cooking', 'Baking', 'Stirring', 'Spinning up', 'Warming up', 'Revving', 'Buzzing', 'Humming', 'Ticking',
  'Clicking', 'Whizzing', 'Zooming', 'Zipping', 'Chugging', 'Trucking', 'Rolling',
].map((word) => `${word}…`);

/**
 * Shared by the width and both fades, so they start and finish together.
 */
const TRANSITION = { duration: 0.25, ease: [0.16, 1, 0.3, 1] } as const;

interface ProcessingIndicatorProps {
  cycleMs?: number;
  counting?: boolean;
  /** The number of seconds to show if `counting` is false. */
  elapsed?: number;
}

export function ProcessingIndicator({ cycleMs = 10_000, counting = true, elapsed = 0 }: ProcessingIndicatorProps) {
  // Passing the function itself makes React call it on the first render only, so the start time
  // stays fixed.
  const [shownAt] = useState(Date.now);
  const [counted, setCounted] = useState(elapsed);
  // As an initializer, anotherWord gets no argument, so the whole list is open to it.
  const [word, setWord] = useState(anotherWord);
  const [width, setWidth] = useState<number>();
  // Keeping one ref callback means React calls it when a span mounts or unmounts, not on each
  // render. The null from an unmounting word is ignored, so it can't wipe the width of its
  // successor. The void makes the callback return nothing.
  const measure = useCallback((span: HTMLElement | null) => void (span && setWidth(span.offsetWidth)), []);
  const seconds = counting ? counted : elapsed;

  useEffect(() => {
    if (!counting) return undefined;
    // Computed from the clock instead of adding one per tick, so late ticks don't add up to an
    // error: 3400 ms gives 3.
    const timer = setInterval(() => setCounted(Math.floor((Date.now() - shownAt) / 1000)), 1000);
    return () => clearInterval(timer);
  }, [counting, shownAt]);

  // Here anotherWord serves as a state updater and so receives the word on show, which it then
  // avoids.
  useEffect(() => {
    const timer = setInterval(() => setWord(anotherWord), cycleMs);
    return () => clearInterval(timer);
  }, [cycleMs]);

  // Both words occupy the same grid cell, so they overlap during the fade instead of standing side
  // by side. The word is also the key: a change mounts a new span, which triggers the fade and the
  // measurement. The seconds stay hidden until they reach 1.
  return (
    <div className="flex items-center gap-2 px-3 py-1 text-sm text-muted-foreground">
      <Spinner className="text-[10px]" />
      <motion.span className="grid" initial={false} animate={{ width }} transition={TRANSITION}>
        <AnimatePresence initial={false}>
          <motion.span
            key={word}
            ref={measure}
            className="col-start-1 row-start-1 w-max"
            initial={{ opacity: 0 }}
            animate={{ opacity: 1 }}
            exit={{ opacity: 0 }}
            transition={TRANSITION}
          >
            {word}
          </motion.span>
        </AnimatePresence>
      </motion.span>
      {seconds >= 1 && <span className="tabular-nums opacity-60">{seconds}s</span>}
    </div>
  );
}

/**
 * Leaves out the current word, so a change is always visible; a repeat would keep the same key and
 * not animate. Math.random stays below 1, so the index never reaches the list's length.
 */
function anotherWord(current?: string): string | undefined {
  const others = PROCESSING_MESSAGES.filter((word) => word !== current);
  return others[Math.floor(Math.random() * others.length)];
}
