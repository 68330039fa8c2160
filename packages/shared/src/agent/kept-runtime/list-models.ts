import { withTemporaryRuntime } from './runtime-process.ts';
import type { ListedModel, RuntimeKind } from './types.ts';
import { within } from './waiting.ts';

interface ListingLimits {
  /** The time limit of each of the two steps: to start the runtime, and to list its models. */
  limitMs: number;
  slowStart: string;
  slowList: string;
}

/** Starts a runtime, asks it for its models and ends it again. */
export function listModels<Access>(
  kind: RuntimeKind<Access>,
  connectionSlug: string,
  { limitMs, slowStart, slowList }: ListingLimits,
  onStarted?: () => void,
): Promise<ListedModel[]> {
  return withTemporaryRuntime(kind, connectionSlug, async (runtime) => {
    await within(limitMs, slowStart, runtime.start());
    onStarted?.();
    return within(limitMs, slowList, runtime.listModels());
  });
}
