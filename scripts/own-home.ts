import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { afterAll } from 'vitest';

// Gives each test file its own home folder, so that no test reads or changes the developer's files. This module must
// run before the application's modules, because they read the path of the home folder when they are loaded.
const home = mkdtempSync(join(tmpdir(), 'home-'));
process.env.HOME = home;
process.env.USERPROFILE = home;
delete process.env.TOLVAN_CONFIG_DIR;
delete process.env.ZORVA_CONFIG_DIR;

afterAll(() => removeTestFolder(home));
