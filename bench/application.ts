import { rmSync } from 'node:fs';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { RunningApplication, type StartOptions } from '../apps/desktop/e2e/running-application.ts';
import { furnishHome, type SampleHome } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';

/**
 * Returns the path of a home folder with sample data. With an empty home folder, the application would show its
 * first-run screen.
 */
export async function sampleHome(prepare?: (sample: SampleHome) => Promise<void>): Promise<string> {
  const provider = await startFakeProvider();
  atEnd(() => provider.close());
  const sample = await furnishHome(provider.url);
  atEnd(() => rmSync(sample.home, { recursive: true, force: true }));
  await prepare?.(sample);
  return sample.home;
}

/** Starts the built application headless, and stops it at the end of the benchmark. */
export function startApplication(home: string, options?: StartOptions): Promise<RunningApplication> {
  const starting = RunningApplication.start(home, options);
  atEnd(async () => {
    const application = await starting.catch(() => null); // An application that failed to start has already ended.
    await application?.stop();
  });
  return starting;
}
