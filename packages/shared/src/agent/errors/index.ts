export { canAutoRetry, ERROR_DEFINITIONS, type ErrorDefinition, isBillingError, NO_CONNECTION } from './definitions.ts';
export * from './diagnostics.ts';
export * from './parse-error.ts';
export * from './sdk-errors.ts';
