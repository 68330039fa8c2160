import { mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureInstanceDir } from '../directories/index.ts';
import { TEMPORARY_NAME } from './storage.ts';

// For tests.

const obstacle = join(ensureInstanceDir(), TEMPORARY_NAME);

/** From now on no credential can be stored, whoever runs the test. They can still be read. */
export const blockCredentialWrites = () => mkdirSync(obstacle);
export const allowCredentialWrites = () => rmdirSync(obstacle);
