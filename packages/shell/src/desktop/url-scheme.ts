import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { hasCode } from '@zorva-agent/core/utils';
import type { Application } from './application.ts';
import { desktopEntry, execValue, userFolder } from './desktop-entry.ts';
import { readOwnFile, writeOwnFile } from './own-file.ts';
import { readRegistry, windowsCommandLine, writeRegistry } from './windows-registry.ts';

/**
 * Makes the system open links of this scheme with the application, which finds the link as its last argument. An
 * application has one scheme. When nothing has changed this costs next to nothing, so that every start can do it.
 */
export async function claimUrlScheme(app: Application, scheme: string): Promise<void> {
  if (process.platform === 'linux') await claimOnLinux(app, scheme);
  if (process.platform === 'win32') await claimOnWindows(app, scheme);
  // macOS reads the schemes of an application from its bundle: one that has no bundle cannot claim any.
}

/** The application's .desktop file. One in the user's folder takes the place of an installed one of the same name. */
export function applicationEntry(app: Application, scheme: string): string {
  return desktopEntry({
    Name: app.name,
    Exec: `${execValue(app.command)} %u`,
    ...(app.icon && { Icon: app.icon }),
    // Docks and task bars take the name and the picture of windows of this class from here.
    StartupWMClass: app.id,
    MimeType: `x-scheme-handler/${scheme};`,
    ...(app.isListed ? { TryExec: app.command[0] ?? '', Categories: 'Development;' } : { NoDisplay: 'true' }),
  });
}

async function claimOnLinux(app: Application, scheme: string): Promise<void> {
  const name = `${app.id}.desktop`;
  const file = join(userFolder('XDG_DATA_HOME', '.local/share'), 'applications', name);
  const entry = applicationEntry(app, scheme);
  if ((await readOwnFile(file)) === entry) return;
  // The file comes last: as long as it is missing, the next start tries again. Without the program there is nothing to
  // try, and the file still shows the application among the others.
  await promisify(execFile)('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`]).catch((error: unknown) => {
    if (!hasCode(error, 'ENOENT')) throw error;
  });
  await writeOwnFile(file, entry);
}

/** Not tested on Windows. */
async function claimOnWindows(app: Application, scheme: string): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const opener = `${key}\\shell\\open\\command`;
  const command = `${windowsCommandLine(app.command)} "%1"`;
  if ((await readRegistry(opener))?.includes(command)) return;
  await writeRegistry(key, undefined, `URL:${app.name}`);
  await writeRegistry(key, 'URL Protocol', '');
  await writeRegistry(opener, undefined, command);
}
