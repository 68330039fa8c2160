import { copyFileSync, cpSync } from 'node:fs';
import { join } from 'node:path';

/** Copies the built-in resources to the folder where the built main process looks for them. */
export function copyAssets(appFolder: string, buildFolder = join(appFolder, 'dist')): void {
  const target = join(buildFolder, 'resources');
  cpSync(join(appFolder, 'resources'), target, { recursive: true });
  console.log('✓ Copied resources/ → dist/resources/');

  const parser = 'powershell-parser.ps1';
  try {
    copyFileSync(join(appFolder, '../../packages/shared/src/agent', parser), join(target, parser));
    console.log(`✓ Copied ${parser} → dist/resources/`);
  } catch {
    // A missing parser is not an error, because it is needed only to judge PowerShell commands.
    console.log(`⚠ ${parser} copy skipped (not critical on non-Windows)`);
  }
}
