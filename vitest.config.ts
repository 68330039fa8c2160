import { delimiter } from 'node:path';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { PATIENCE_MS } from './apps/desktop/e2e/patience.ts';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

const pageTests = ['apps/desktop/src/renderer/**/*.test.{ts,tsx}', 'packages/ui/**/*.test.{ts,tsx}'];
const applicationTests = ['apps/desktop/e2e/**/*.test.ts'];

// A test works in a home folder and with repositories of its own. These would lead it to the developer's: a git hook that
// runs the tests, for one, names the repository that it belongs to.
for (const name of Object.keys(process.env)) if (/^(?:GIT|XDG)_/.test(name)) delete process.env[name];

/**
 * Starts the conversations with the real runtimes first. They take minutes, but their files are short, so in a fresh
 * checkout Vitest would start them last, and the other workers would wait for them.
 */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes('/sessions/backends/');
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    expect: { poll: { timeout: PATIENCE_MS, interval: 20 } },
    testTimeout: 4 * PATIENCE_MS,
    hookTimeout: 4 * PATIENCE_MS,
    env: {
      // Else the Claude runtime is compiled anew in every test's own home folder, at three times the cost of a start.
      BUN_RUNTIME_TRANSPILER_CACHE_PATH: folder('node_modules/.cache/bun'),
      PATH: [folder('scripts/quick-programs'), process.env.PATH].join(delimiter),
    },
    // A test that starts programs keeps several cores busy.
    maxWorkers: '75%',
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          setupFiles: ['scripts/own-home.ts'],
          include: ['{apps,packages,scripts}/**/*.test.ts'],
          exclude: ['**/node_modules/**', ...pageTests, ...applicationTests],
        },
      },
      {
        extends: true,
        test: { name: 'pages', include: pageTests, environment: 'happy-dom', setupFiles: ['scripts/patient-pages.ts'] },
      },
      {
        extends: true,
        test: {
          name: 'application',
          include: applicationTests,
          setupFiles: ['apps/desktop/e2e/no-page-errors.ts'],
          globalSetup: ['scripts/build-for-tests.ts'],
          // Reading the text of a whole window fifty times a second would keep a third of a core busy.
          expect: { poll: { interval: 50 } },
        },
      },
    ],
  },
  resolve: {
    alias: { '@': folder('apps/desktop/src/renderer'), '@config': folder('packages/shared/src/config') },
  },
});
