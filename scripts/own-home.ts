import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';

// Gives each test file its own home folder, so that no test reads or changes the developer's files. The application's
// modules are imported after that, because they read the path of the home folder when they are loaded.
const home = mkdtempSync(join(tmpdir(), 'home-'));
process.env.HOME = home;
process.env.USERPROFILE = home;
delete process.env.TOLVAN_CONFIG_DIR;
delete process.env.ZORVA_CONFIG_DIR;

const { setBundledAssetsRoot } = await import('@zorva-agent/shared/directories');
const { removeTestFolder } = await import('@zorva-agent/shared/utils/test-folders');
setBundledAssetsRoot(join(import.meta.dirname, '../apps/desktop'));

afterAll(() => removeTestFolder(home));
