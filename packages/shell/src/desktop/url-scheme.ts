import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { hasCode } from '@zorva-agent/core/utils';
import type { Application } from './application.ts';
import { desktopEntry, execValue, userFolder } from './desktop-entry.ts';
import { readOwnFile, writeOwnFile } from './own-file.ts';
import { readRegistry, windowsCommandLine, writeRegistry } from './windows-registry.ts';

/**
 * Makes the system open links with this scheme, such as `applink://…`, in the application. The application receives the
 * link as its last argument, and can have only one scheme. Call this at every start: it is fast if nothing has changed.
 */
export async function claimUrlScheme(app: Application, scheme: string): Promise<void> {
  if (process.platform === 'linux') await claimOnLinux(app, scheme);
  if (process.platform === 'win32') await claimOnWindows(app, scheme);
  // On macOS, the scheme can only be named in the application's bundle, so there is nothing to do here.
}

/**
 * Returns the text of the application's .desktop file. In the user's folder, this file takes precedence over an
 * installed one with the same name.
 */
export function applicationEntry(app: Application, scheme: string): string {
  return desktopEntry({
    Name: app.name,
    Exec: `${execValue(app.command)} %u`,
    ...(app.icon && { Icon: app.icon }),
    // Docks and task bars show this file's name and icon for windows with this class.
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
  // The file is written last, so that the next start tries again if xdg-mime fails. If xdg-mime is not installed, the
  // file is written anyway, because the desktop also lists the application by this file.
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
