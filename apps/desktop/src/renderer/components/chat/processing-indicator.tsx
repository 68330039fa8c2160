/*
 * Shows a spinner, a text and the elapsed time while work is going on. The text is the status if
 * there is one, and otherwise a word that a timer replaces every ten seconds. The text is also the
 * key of the animated span, so each new text fades in after the old one has faded out.
 */
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { AnimatePresence, motion } from 'motion/react';
import { memo, useEffect, useState } from 'react';
import { formatElapsed, useElapsedSeconds } from './elapsed.ts';

/**
 * The pattern also matches the line breaks after the commas, so the list can be wrapped freely.
 * Phrases with spaces, such as "Hold on", stay whole.
 */
const PROCESSING_MESSAGES = `Thinking, Pondering, Contemplating, Reasoning, Processing, Computing, Considering,
  Reflecting, Deliberating, Cogitating, Ruminating, Musing, Working on it, On it, Crunching, Brewing, Connecting dots,
  Mulling it over, Deep in thought, Hmm, Let me see, One moment, Hold on, Bear with me, Just a sec, Hang tight,
  Getting there, Almost, Working, Busy busy, Whirring, Churning, Percolating, Simmering, Cooking, Baking, Stirring,
  Spinning up, Warming up, Revving, Buzzing, Humming, Ticking, Clicking, Whizzing, Zooming, Zipping, Chugging, Trucking,
  Rolling`
  .split(/,\s+/)
  .map((words) => `${words}...`);

const WORD_MS = 10_000;

interface ProcessingIndicatorProps {
  startTime?: number;
  /** The agent's current status. Without a status, the indicator shows changing words, such as "Thinking...". */
  statusMessage?: string;
}

/** Shown below the last turn while the agent works. */
export const ProcessingIndicator = memo(function ProcessingIndicator({
  startTime,
  statusMessage,
}: ProcessingIndicatorProps) {
  const elapsed = useElapsedSeconds(startTime);
  // React calls the initializer without an argument, so any word can come first. The timer below
  // passes the same function as an updater, which receives the current word.
  const [word, setWord] = useState(anotherWord);
  useEffect(() => {
    // No timer runs while a status hides the word. When the status goes away, the effect runs
    // again and starts a new interval.
    if (statusMessage) return;
    const timer = setInterval(() => setWord(anotherWord), WORD_MS);
    return () => clearInterval(timer);
  }, [statusMessage]);
  const text = statusMessage || word;

  return (
    <div data-processing className="flex h-7 items-center gap-2 px-2.5 text-[13px] text-muted-foreground select-none">
      <span className="flex size-3 shrink-0 items-center justify-center">
        <Spinner className="text-[10px]" />
      </span>
      <AnimatePresence mode="wait" initial={false}>
        <motion.span
          key={text}
          className="truncate"
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.4, ease: 'easeInOut' }}
        >
          {text}
        </motion.span>
      </AnimatePresence>
      {elapsed >= 1 && <span className="tabular-nums opacity-60">{formatElapsed(elapsed)}</span>}
    </div>
  );
});

/**
 * Leaves out the current word, because picking it again would look as if the indicator had stopped
 * changing.
 */
function anotherWord(current?: string): string | undefined {
  const others = PROCESSING_MESSAGES.filter((word) => word !== current);
  return others[Math.floor(Math.random() * others.length)];
}
