export { matchesCron } from './cron.ts';
export { SchedulerService, type Tick } from './scheduler-service.ts';
export { waitInSteps } from './wait.ts';
