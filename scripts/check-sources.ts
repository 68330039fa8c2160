import { execFile } from 'node:child_process';

const checks: Record<string, string[]> = {
  format: ['oxfmt', '--check'],
  lint: ['oxlint', '--deny-warnings'],
  'types of Node code': ['tsc', '-p', 'tsconfig.json'],
  'types of pages': ['tsc', '-p', 'tsconfig.pages.json'],
  'types of tests': ['tsc', '-p', 'tsconfig.tests.json'],
};

/**
 * Checks the format, the lint rules and the types of the whole repository in parallel, and prints all errors. Returns
 * true if there are no errors.
 */
export async function checkSources(): Promise<boolean> {
  const results = await Promise.all(Object.entries(checks).map(([name, command]) => check(name, command)));
  return results.every(Boolean);
}

function check(name: string, [program = '', ...args]: string[]): Promise<boolean> {
  const suffix = process.platform === 'win32' ? '.cmd' : '';
  return new Promise((done) => {
    execFile(`node_modules/.bin/${program}${suffix}`, args, { shell: suffix !== '' }, (error, stdout, stderr) => {
      console.log(`${error ? '✗' : '✓'} ${name}`);
      if (error) console.log(stdout + stderr);
      done(!error);
    });
  });
}
