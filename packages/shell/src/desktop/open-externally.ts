import { spawn, type SpawnOptions } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { connectSessionBus } from './session-bus.ts';

// Tested on Linux only.

/** Opens a file or a folder in its usual application. Returns an empty string, or the message of an error. */
export function openPath(path: string): Promise<string> {
  return withExisting(path, open);
}

/** Selects a file or a folder in the file manager. Returns an empty string, or the message of an error. */
export function revealPath(path: string): Promise<string> {
  return withExisting(path, async (target) => {
    if (process.platform === 'darwin') return run('open', ['-R', target]);
    if (process.platform === 'win32') {
      // Explorer needs the quotes after the comma, and its exit code reports a failure even after a success.
      await run('explorer.exe', [`/select,"${target}"`], { windowsVerbatimArguments: true });
      return '';
    }
    return (await revealWithFileManager(target)) ? '' : open(dirname(target));
  });
}

/**
 * Opens a web address in the browser, a mail address in the mail program, and an address with one of `furtherProtocols`
 * in the application for it.
 */
export async function openUrl(url: string, furtherProtocols: readonly string[] = []): Promise<void> {
  const { protocol, href } = new URL(url);
  if (!['http:', 'https:', 'mailto:', ...furtherProtocols].includes(protocol))
    throw new Error(`${protocol} のアドレスは開けません。`);
  const problem = await open(protocol === 'mailto:' ? withoutAttachments(href) : href);
  if (problem) throw new Error(problem);
}

/**
 * Removes attachments from a mail link, because some mail programs attach any file that a link names, and the user may
 * not notice.
 */
function withoutAttachments(href: string): string {
  const [recipient = '', ...query] = href.split('?');
  const isAttachment = (field: string) => /^attach/i.test(new URLSearchParams(field).keys().next().value ?? '');
  const fields = query.join('?').split('&');
  return [recipient, fields.filter((field) => !isAttachment(field)).join('&')].filter(Boolean).join('?');
}

/** Calls `use` with the absolute path, because a program would read a name that begins with a hyphen as an option. */
async function withExisting(path: string, use: (target: string) => Promise<string>): Promise<string> {
  const target = resolve(path);
  try {
    await access(target);
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
  return use(target);
}

async function revealWithFileManager(target: string): Promise<boolean> {
  const bus = await connectSessionBus();
  try {
    await bus?.call({
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      body: [[pathToFileURL(target).href], ''],
    });
    return bus !== null;
  } catch {
    return false; // no file manager offers this service
  } finally {
    bus?.disconnect();
  }
}

function open(target: string): Promise<string> {
  if (process.platform === 'darwin') return run('open', [target]);
  if (process.platform === 'win32') {
    const script = '[Diagnostics.Process]::Start($env:OPEN_TARGET)';
    const env = { ...process.env, OPEN_TARGET: target };
    return run('powershell.exe', ['-NoProfile', '-Command', script], { env, windowsHide: true });
  }
  return run('xdg-open', [target]);
}

/**
 * Returns an empty string, or the message of an error. The message never contains the target, because an address may
 * contain a secret.
 */
async function run(program: string, args: string[], options: SpawnOptions = {}): Promise<string> {
  // Detached, because the opened application may be a child of this program and must keep running after our application
  // ends.
  const child = spawn(program, args, { stdio: 'ignore', detached: process.platform !== 'win32', ...options });
  child.unref();
  const end = new Promise<string>((settle) => {
    child.on('error', () => settle(`${program} を起動できません。インストールされているか確認してください。`));
    child.on('exit', (status) => settle(status === 0 ? '' : `開けるアプリが見つかりません（${program}: ${status}）。`));
  });
  // On some desktops xdg-open runs until the opened application ends. So after five seconds without an error, the call
  // counts as successful.
  return Promise.race([end, setTimeout(5_000, '', { ref: false })]);
}
