import { mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureInstanceDir } from '../directories/index.ts';
import { TEMPORARY_NAME } from './storage.ts';

const obstacle = join(ensureInstanceDir(), TEMPORARY_NAME);

/** For tests: makes every attempt to store a credential fail, even if the tests run as root. Reading still works. */
export const blockCredentialWrites = () => mkdirSync(obstacle);
export const allowCredentialWrites = () => rmdirSync(obstacle);
