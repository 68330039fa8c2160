import { hasCode, reasonOf } from '@zorva-agent/core/utils';
import { createLogger, withoutSecrets } from '@zorva-agent/shared/utils';

// Each function in this file runs the work of a request. If the work fails, the function logs the failure and decides
// what the page receives. A handler can also throw without using these functions. The page then receives the unchanged
// error text.

export const ipcLog = createLogger('ipc');

type Work<Value> = () => Value | Promise<Value>;

/**
 * Runs `work` and returns whether it has succeeded. After a failure, the result contains the reason, or the better text
 * that `explain` returns for it.
 */
export async function asOutcome<Value extends object | void>(
  label: string,
  work: Work<Value>,
  explain: (error: unknown) => string | undefined = () => undefined,
) {
  try {
    return Object.assign({ success: true as const }, await work());
  } catch (error) {
    const reason = report(label, error);
    const code = hasCode(error, 'needs_auth') ? ('needs_auth' as const) : undefined;
    return { success: false as const, error: explain(error) ?? reason, code };
  }
}

/** Runs `work`. If it fails, throws an error whose text begins with `label`, such as "Failed to read the file". */
export async function failingAs<Value>(label: string, work: Work<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    throw new Error(`${label}: ${report(label, error)}`);
  }
}

/** Runs `work`. If it fails, returns `empty`. */
export async function orElse<Value, Empty>(empty: Empty, label: string, work: Work<Value>): Promise<Value | Empty> {
  try {
    return await work();
  } catch (error) {
    report(label, error);
    return empty;
  }
}

function report(label: string, error: unknown): string {
  const reason = withoutSecrets(reasonOf(error));
  ipcLog.error(`${label}: ${reason}`);
  return reason;
}
