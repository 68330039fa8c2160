import { spawn } from 'node:child_process';
import { appFolder } from '../apps/desktop/scripts/build.ts';

/** Ends the command where no window can open. */
export function requireDisplay(): void {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  console.error('There is no display to open a window on; `npm run look` writes a picture of the window instead.');
  process.exit(1);
}

/** Runs the built application until it ends, with the arguments of this command; answers its exit code. */
export function runApplication(environment: NodeJS.ProcessEnv = {}): Promise<number> {
  const application = spawn(process.execPath, [`${appFolder}/dist/main.js`, ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, ...environment },
  });
  process.on('SIGINT', () => {}); // the terminal sends it to the application as well, which ends in its own time
  process.on('SIGTERM', () => application.kill());
  return new Promise((done) => application.on('exit', (code) => done(code ?? 1)));
}
