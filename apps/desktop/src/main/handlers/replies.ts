import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger, withoutSecrets } from '@zorva-agent/shared/utils';

// The three ways in which a handler answers a failure, besides passing it on as it is. Each logs it.

export const ipcLog = createLogger('ipc');

type Work<Value> = () => Value | Promise<Value>;

/** As a record that says whether it worked, and why not: in the words of `explain`, where it has any for the failure. */
export async function asOutcome<Value extends object | void>(
  label: string,
  work: Work<Value>,
  explain: (error: unknown) => string | undefined = () => undefined,
) {
  try {
    return Object.assign({ success: true as const }, await work());
  } catch (error) {
    const reason = report(label, error);
    return { success: false as const, error: explain(error) ?? reason };
  }
}

/** As a failure that says what was tried. */
export async function failingAs<Value>(label: string, work: Work<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    throw new Error(`${label}: ${report(label, error)}`);
  }
}

/** As an empty answer. */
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
