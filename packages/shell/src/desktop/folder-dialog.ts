import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { FolderAnswer } from '../types.ts';
import { connectSessionBus, type SessionBus } from './session-bus.ts';

/** Lets the person choose a folder in the system's own dialog. Returns `unavailable` if the system has none. */
export function chooseFolderWithSystem(title: string): Promise<FolderAnswer> {
  if (process.platform === 'darwin') return chooseOnMac(title);
  if (process.platform === 'win32') return chooseOnWindows(title);
  return chooseWithPortal(title);
}

const portal = { destination: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' };
const fileChooser = 'org.freedesktop.portal.FileChooser';
/**
 * In milliseconds. The first call may have to start the portal, the service that shows the desktop's dialogs. If the
 * portal does not answer within this time, another dialog is used.
 */
const startLimit = 5_000;

async function chooseWithPortal(title: string): Promise<FolderAnswer> {
  const bus = await connectSessionBus();
  if (!bus) return { kind: 'unavailable' };
  let uri: string | null;
  try {
    if (!(await knowsFolders(bus))) return { kind: 'unavailable' };
    uri = await askPortal(bus, title);
  } catch {
    return { kind: 'unavailable' }; // there is no portal, or it ended while its dialog was open
  } finally {
    bus.disconnect();
  }
  return uri === null ? { kind: 'cancelled' } : { kind: 'chosen', path: fileURLToPath(uri) };
}

/**
 * Whether the portal can show a dialog for folders. A portal before version 3 ignores the option `directory` and shows
 * a dialog for files.
 */
async function knowsFolders({ call, library }: SessionBus): Promise<boolean> {
  const get = { interface: 'org.freedesktop.DBus.Properties', member: 'Get', signature: 'ss' };
  const [version] = await Promise.race([
    call({ ...portal, ...get, body: [fileChooser, 'version'] }),
    setTimeout(startLimit, [], { ref: false }),
  ]);
  return version instanceof library.Variant && Number(version.value) >= 3;
}

/** Returns the `file:` address of the chosen folder, or null if none was chosen. */
async function askPortal({ call, connection, hear, library }: SessionBus, title: string): Promise<string | null> {
  const { Variant } = library;
  const token = `folder_${randomUUID().replaceAll('-', '')}`;
  // Starts to listen before the call, because the portal may send the person's choice immediately after it has accepted
  // the call.
  const answer = new Promise<unknown[] | 'portal ended'>((resolve) => {
    connection.on('message', ({ member, path, body }) => {
      if (member === 'Response' && path.endsWith(`/${token}`)) resolve(body);
      if (member === 'NameOwnerChanged' && body[0] === portal.destination) resolve('portal ended');
    });
  });
  await hear(`type='signal',interface='org.freedesktop.portal.Request',member='Response'`);
  await hear(`type='signal',member='NameOwnerChanged',arg0='${portal.destination}'`);

  const options = { handle_token: new Variant('s', token), directory: new Variant('b', true) };
  const open = { interface: fileChooser, member: 'OpenFile', signature: 'ssa{sv}', body: ['', title, options] };
  await call({ ...portal, ...open });
  const response = await answer;
  if (response === 'portal ended') throw new Error('The desktop portal ended before it answered');
  const [code, results] = response;
  const { uris }: { uris?: { value: string[] } } = Object(results);
  return (code === 0 && uris?.value[0]) || null;
}

// The dialogs of macOS and Windows. Not tested on either system.

const appleScript = `on run argv
  activate
  try
    return POSIX path of (choose folder with prompt (item 1 of argv))
  on error number -128
    return ""
  end try
end run`;

function chooseOnMac(title: string): Promise<FolderAnswer> {
  return chooseWithProgram('osascript', ['-e', appleScript, '--', title]);
}

// Prints the path as UTF-8 bytes, because the console would change non-English letters to its own encoding.
const powerShell = `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:FOLDER_DIALOG_TITLE
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -eq 'OK') {
  $path = [Text.Encoding]::UTF8.GetBytes($dialog.SelectedPath)
  [Console]::OpenStandardOutput().Write($path, 0, $path.Length)
}`;

function chooseOnWindows(title: string): Promise<FolderAnswer> {
  // `windowsHide` is not set, because it would hide the dialog together with the console.
  return chooseWithProgram('powershell.exe', ['-NoProfile', '-STA', '-Command', powerShell], {
    FOLDER_DIALOG_TITLE: title,
  });
}

/** Runs a program that prints the chosen path, or nothing if none was chosen. */
async function chooseWithProgram(
  program: string,
  args: string[],
  env: Record<string, string> = {},
): Promise<FolderAnswer> {
  try {
    const { stdout } = await promisify(execFile)(program, args, { env: { ...process.env, ...env } });
    const path = stdout.replace(/\r?\n$/, '');
    return path ? { kind: 'chosen', path: resolve(path) } : { kind: 'cancelled' };
  } catch {
    return { kind: 'unavailable' }; // the program is missing, or could not show its dialog
  }
}
