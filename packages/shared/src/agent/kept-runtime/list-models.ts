import { withPassingRuntime } from './runtime-process.ts';
import type { ListedModel, RuntimeKind } from './types.ts';
import { within } from './waiting.ts';

export interface ListingLimits {
  /** For the start, and again for the list. */
  limitMs: number;
  slowStart: string;
  slowList: string;
}

/** Asks a runtime that is started for this, and has ended when the answer or the failure comes. */
export function listModels<Access>(
  kind: RuntimeKind<Access>,
  connectionSlug: string,
  { limitMs, slowStart, slowList }: ListingLimits,
  onStarted?: () => void,
): Promise<ListedModel[]> {
  return withPassingRuntime(kind, connectionSlug, async (runtime) => {
    await within(limitMs, slowStart, runtime.start());
    onStarted?.();
    return within(limitMs, slowList, runtime.listModels());
  });
}
