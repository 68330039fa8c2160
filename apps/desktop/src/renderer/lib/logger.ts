/** Records go to the main process's log, which is written only in debug mode. */
export function createLog(scope: string) {
  return { info: (...values: unknown[]) => window.appBridge.debugLog(`[${scope}]`, ...values) };
}

export const rendererLog = createLog('renderer');
export const searchLog = createLog('search');
