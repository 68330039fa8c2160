import { hasCode, reasonOf } from '@zorva-agent/core/utils';
import { createLogger, withoutSecrets } from '@zorva-agent/shared/utils';

// Three ways to answer a failure. All of them log it. A handler can also let a failure pass to the page unchanged.

export const ipcLog = createLogger('ipc');

type Work<Value> = () => Value | Promise<Value>;

/**
 * Returns a record that says whether the work succeeded, and if not, why. `explain` can give a better text for a
 * failure.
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

/** Does the work. If the work fails, the error's text begins with `label`, which says what was tried. */
export async function failingAs<Value>(label: string, work: Work<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    throw new Error(`${label}: ${report(label, error)}`);
  }
}

/** Does the work. If the work fails, returns `empty`. */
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
