export { canAutoRetry, ERROR_DEFINITIONS, isBillingError } from './definitions.ts';
export { isConversationLost, isRuntimeConfigDamaged, runErrorDiagnostics, type FailedRun } from './diagnostics.ts';
export { extractErrorMessages, isSDKErrorText, parseError, parseSDKErrorText } from './parse-error.ts';
export { codeOfAnswer, mapSDKErrorToTypedError, type SDKErrorReport } from './sdk-errors.ts';
