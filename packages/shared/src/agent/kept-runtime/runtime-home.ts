import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureFolder, removeLink } from '../../utils/index.ts';

/**
 * Creates the runtime's folder, or removes everything from it except the conversations. The folder is inside the
 * session's, and a stranger may have written the session. The runtime would read instructions and environment variables
 * in it, and run its hooks and servers.
 */
export function prepareHome(home: string, conversations: RegExp): string {
  removeLink(home);
  ensureFolder(home);
  for (const entry of readdirSync(home, { withFileTypes: true })) {
    if (entry.isSymbolicLink() || !conversations.test(entry.name))
      rmSync(join(home, entry.name), { recursive: true, force: true, maxRetries: 2 });
  }
  return home;
}
