export { canAutoRetry, ERROR_DEFINITIONS, isBillingError } from './definitions.ts';
export * from './diagnostics.ts';
export * from './parse-error.ts';
export * from './sdk-errors.ts';
