/** Writes to the log of the main process, but only in debug mode. */
export function createLog(scope: string) {
  return { info: (...values: unknown[]) => window.appBridge.debugLog(`[${scope}]`, ...values) };
}

export const rendererLog = createLog('renderer');
export const searchLog = createLog('search');
export const mentionLog = createLog('mention');
