/*
 * Reveals a text step by step with a chain of timers, where each step stores the visible text and
 * sets the timer for the next one, until a last step only marks the run as complete.
 */
import { useEffect, useState } from 'react';

export type SimulationSpeed = keyof typeof SPEEDS;

const SPEEDS = {
  slow: { charsPerTick: 1, baseInterval: 20, punctuationDelay: 300 },
  normal: { charsPerTick: 2, baseInterval: 10, punctuationDelay: 150 },
  fast: { charsPerTick: 4, baseInterval: 5, punctuationDelay: 50 },
};
const FIRST_STEP_MS = 100;
const PUNCTUATION = /[.!?,;:\n]/;

/** Shows a text in small pieces, as if a model were writing it. Starts again if the text or the speed changes. */
export function useStreamingSimulation(fullText: string, speed: SimulationSpeed = 'normal') {
  const [run, setRun] = useState(newRun);

  useEffect(() => {
    const { charsPerTick, baseInterval, punctuationDelay } = SPEEDS[speed];
    const begun = newRun();
    let timer = setTimeout(() => step(0), FIRST_STEP_MS);

    function step(position: number) {
      const next = position + charsPerTick;
      // Tests the old position, so the full text is shown for one interval before the run
      // completes. An empty text completes at the first step.
      const isComplete = position >= fullText.length;
      setRun({ ...begun, streamedText: fullText.slice(0, next), isComplete });
      if (isComplete) return;
      timer = setTimeout(
        () => step(next),
        PUNCTUATION.test(fullText.charAt(position)) ? punctuationDelay : baseInterval,
      );
    }

    return () => {
      clearTimeout(timer);
      // Empties the old text at once when the text or speed changes, instead of leaving it visible
      // for the first 100 ms of the new run.
      setRun(newRun());
    };
  }, [fullText, speed]);

  return run;
}

function newRun() {
  return { streamedText: '', isComplete: false, startedAt: Date.now() };
}
