import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { connectSessionBus } from './session-bus.ts';

/**
 * Shows a message without a window of the application, for example when no browser can be started. Uses a notification
 * or another program's dialog. Returns whether the message was shown.
 */
export async function alertThroughDesktop(title: string, text: string): Promise<boolean> {
  if (process.platform === 'linux' && (await notify(title, text).catch(() => false))) return true;
  for (const [program = '', ...args] of dialogCommands(title, text)) {
    try {
      await promisify(execFile)(program, args, { env: { ...process.env, ALERT_TITLE: title, ALERT_TEXT: text } });
      return true;
    } catch {
      // The program is not installed, or there is no display. The loop continues with the next program.
    }
  }
  return false;
}

async function notify(title: string, text: string): Promise<boolean> {
  const bus = await connectSessionBus();
  if (!bus) return false;
  const name = 'org.freedesktop.Notifications';
  const untilDismissed = 0;
  await bus
    .call({
      destination: name,
      path: '/org/freedesktop/Notifications',
      interface: name,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [title, 0, 'dialog-error', title, text, [], {}, untilDismissed],
    })
    .finally(() => bus.disconnect());
  return true;
}

/**
 * The programs that can show the message. The texts are arguments or environment variables, so that no program runs
 * them as a script. Not tested on macOS and Windows.
 */
function dialogCommands(title: string, text: string): string[][] {
  if (process.platform === 'darwin') {
    const script = ['on run argv', 'display alert (item 1 of argv) message (item 2 of argv)', 'end run'];
    return [['osascript', ...script.flatMap((line) => ['-e', line]), title, text]];
  }
  if (process.platform === 'win32') {
    const script = '(New-Object -ComObject WScript.Shell).Popup($env:ALERT_TEXT, 0, $env:ALERT_TITLE, 16)';
    return [['powershell.exe', '-NoProfile', '-Command', script]];
  }
  return [
    ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
    ['xmessage', '-center', `${title}: ${text}`],
  ];
}
