import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

const pageTests = ['apps/desktop/src/renderer/**/*.test.{ts,tsx}', 'packages/ui/**/*.test.{ts,tsx}'];
const applicationTests = ['apps/desktop/e2e/**/*.test.ts'];

export default defineConfig({
  test: {
    // Many tests start programs, which takes long when all cores are busy.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // One such test keeps several cores busy.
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
      { extends: true, test: { name: 'pages', include: pageTests, environment: 'happy-dom' } },
      {
        extends: true,
        test: { name: 'application', include: applicationTests },
      },
    ],
  },
  resolve: {
    alias: { '@': folder('apps/desktop/src/renderer'), '@config': folder('packages/shared/src/config') },
  },
});
