import { spawn } from 'node:child_process';
import { appFolder } from '../apps/desktop/scripts/build.ts';

/** Ends the command with an error if there is no display for windows. */
export function requireDisplay(): void {
  const { DISPLAY, WAYLAND_DISPLAY, TOLVAN_HEADLESS } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || TOLVAN_HEADLESS === '1') return;
  console.error('There is no display to open a window on; `npm run look` writes a picture of the window instead.');
  process.exit(1);
}

/** Runs the built application with the arguments of this command until it ends. Returns its exit code. */
export function runApplication(environment: NodeJS.ProcessEnv = {}): Promise<number> {
  const application = spawn(process.execPath, [`${appFolder}/dist/main.js`, ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, ...environment },
  });
  // When the user presses Ctrl+C, the terminal sends SIGINT to the application too. This process ignores the signal, so
  // that it ends only after the application.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => application.kill());
  return new Promise((done) => application.on('exit', (code) => done(code ?? 1)));
}
