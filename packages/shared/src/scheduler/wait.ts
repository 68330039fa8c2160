/** About 25 days. A timer with a longer delay fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Like `setTimeout`, but for a delay of any length. Returns a function that cancels it. */
export function waitInSteps(ms: number, onEnd: () => void): () => void {
  let timer: NodeJS.Timeout;
  const wait = (rest: number) => {
    const next = rest > LONGEST_TIMER_MS ? () => wait(rest - LONGEST_TIMER_MS) : onEnd;
    timer = setTimeout(next, Math.min(rest, LONGEST_TIMER_MS));
  };
  wait(ms);
  return () => clearTimeout(timer);
}
