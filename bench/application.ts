import { RunningApplication } from '../apps/desktop/e2e/running-application.ts';
import { atEnd } from './endings.ts';

/** The built application, headless. */
export function startApplication(home: string): Promise<RunningApplication> {
  const starting = RunningApplication.start(home);
  atEnd(async () => {
    const application = await starting.catch(() => null); // one that did not start has ended
    await application?.stop();
  });
  return starting;
}
