import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Application } from './application.ts';
import { desktopEntry, execValue, userFolder } from './desktop-entry.ts';
import { readOwnFile, writeOwnFile } from './own-file.ts';
import { deleteRegistry, readRegistry, windowsCommandLine, writeRegistry } from './windows-registry.ts';

export interface LoginItem {
  isOn: boolean;
  /** Whether the application starts with `startHiddenArgument`, without a window. */
  startsHidden: boolean;
}

/** Tells the application that it was started at login and must open no window. */
export const startHiddenArgument = '--hidden';

const windowsKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

/** Returns whether the application starts when the user logs in. */
export async function getLoginItem(app: Application): Promise<boolean> {
  if (process.platform === 'win32') return (await readRegistry(windowsKey, app.id)) !== null;
  const text = await readOwnFile(itemFile(app));
  // Some desktops keep the file and add one of these lines when the user turns the item off.
  return text !== null && !/^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(text);
}

export async function setLoginItem(app: Application, { isOn, startsHidden }: LoginItem): Promise<void> {
  const command = startsHidden ? [...app.command, startHiddenArgument] : app.command;
  if (process.platform === 'win32') {
    if (isOn) await writeRegistry(windowsKey, app.id, windowsCommandLine(command));
    else await deleteRegistry(windowsKey, app.id);
  } else if (isOn) {
    const entry = () => desktopEntry({ Name: app.name, Exec: execValue(command) });
    await writeOwnFile(itemFile(app), process.platform === 'darwin' ? launchAgent(app.id, command) : entry());
  } else {
    await rm(itemFile(app), { force: true });
  }
}

function itemFile({ id }: Application): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'LaunchAgents', `${id}.plist`);
  return join(userFolder('XDG_CONFIG_HOME', '.config'), 'autostart', `${id}.desktop`);
}

/** Not tested on macOS. */
function launchAgent(id: string, command: string[]): string {
  const string = (text: string) => `<string>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
  <dict>
    <key>Label</key>${string(id)}
    <key>ProgramArguments</key><array>${command.map(string).join('')}</array>
    <key>RunAtLoad</key><true/>
  </dict>
</plist>
`;
}
