import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { afterAll } from 'vitest';

// Each test file has a home folder of its own, so that no test reads or writes the developer's files. It is set before
// the file's modules load, which take their folders from it.
const home = mkdtempSync(join(tmpdir(), 'home-'));
process.env.HOME = home;
process.env.USERPROFILE = home;
delete process.env.TOLVAN_CONFIG_DIR;
delete process.env.ZORVA_CONFIG_DIR;

afterAll(() => removeTestFolder(home));
