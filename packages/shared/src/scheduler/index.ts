export { matchesCron } from './cron.ts';
export * from './cron-expression.ts';
export * from './scheduler-service.ts';
export * from './wait.ts';
