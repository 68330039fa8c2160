import { homedir } from 'node:os';
import { join } from 'node:path';

/** Everything of the application that belongs to no workspace. Fixed for the life of the process. */
export const CONFIG_DIR =
  process.env.TOLVAN_CONFIG_DIR || process.env.ZORVA_CONFIG_DIR || join(homedir(), '.tolvan-rudozivori');
