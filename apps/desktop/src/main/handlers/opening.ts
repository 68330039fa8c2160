import { existsSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { openPath, revealPath } from '@zorva-agent/shell';

/**
 * The extensions of files that must not simply be opened. The system would run or install them, or open another file
 * that does so.
 */
const RUNNABLE = (
  'app appimage bat cmd com command deb desktop exe fileloc flatpakref inetloc jar jnlp lnk mpkg msi pkg ps1 rpm run ' +
  'scpt snap terminal tool url webloc workflow'
).split(' ');

const RUNNABLE_ON_WINDOWS = (
  'application appref-ms chm cpl hta inf js jse msc msix msp pif pl py pyw pyz rb reg scf scr settingcontent-ms sh ' +
  'vb vbe vbs ws wsf wsh'
).split(' ');

/**
 * Opens a file with its usual application. If the system would run the file, only shows it in its folder, because an
 * agent may have written it.
 */
export async function openFile(path: string): Promise<void> {
  if (!existsSync(path)) throw new Error(`File not found: ${path}`);
  const file = await realpath(path);
  if (await isRunnable(file)) return showInFolder(file);
  const problem = await openPath(file);
  if (problem) throw new Error(problem);
}

export async function showInFolder(path: string): Promise<void> {
  const problem = await revealPath(path);
  if (problem) throw new Error(problem);
}

export async function isRunnable(path: string, platform = process.platform): Promise<boolean> {
  // Removes dots and spaces at the end of the name, because Windows ignores them when it chooses how to open a file.
  const extension = extname(path.replace(/[. ]+$/, ''))
    .slice(1)
    .toLowerCase();
  if (RUNNABLE.includes(extension)) return true;
  if (platform === 'win32') return RUNNABLE_ON_WINDOWS.includes(extension);
  const entry = await stat(path);
  return entry.isFile() && (entry.mode & 0o111) !== 0;
}
