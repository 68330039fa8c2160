/*
 * Finishes a macOS bundle after its files are in place: first the optional icon catalogue is
 * copied in, then the whole bundle is signed. Problems with either step are logged as warnings, so
 * packaging continues with the fallback icon or without this signature. On other platforms nothing
 * is touched.
 */
import { existsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PRODUCT_NAME } from '@zorva-agent/shared/branding';
import { run } from './steps.ts';

export const BUNDLE_NAME = `${PRODUCT_NAME}.app`;

const FALLBACK = 'The app will use the fallback icon.icns on all macOS versions';

interface PackContext {
  platform: string;
  /** The folder that contains the application bundle. */
  outputFolder: string;
  projectFolder: string;
}

/**
 * Signs all parts of a macOS bundle. If there is a compiled icon catalogue, adds it to the bundle first. Never rejects.
 */
export async function afterPack({ platform, outputFolder, projectFolder }: PackContext): Promise<void> {
  if (platform !== 'darwin') return console.log('Skipping Liquid Glass icon (not macOS)');
  const bundle = join(outputFolder, BUNDLE_NAME);
  const catalogue = join(projectFolder, 'resources', 'Assets.car');
  console.log(`afterPack: projectDir=${projectFolder}`);
  console.log(`afterPack: looking for Assets.car at ${catalogue}`);
  // Has to come before signing, because a signature covers the bundle's resources and a file added
  // later would invalidate it.
  await addCatalogue(catalogue, join(bundle, 'Contents', 'Resources', 'Assets.car'));

  console.log('afterPack: Re-signing app bundle with ad-hoc identity...');
  // The identity `-` means an ad-hoc signature, which needs no certificate. `--force` replaces
  // signatures that are already there.
  await run('codesign', ['--deep', '--force', '--sign', '-', bundle]).then(
    () => console.log('afterPack: Ad-hoc signing complete'),
    (error: Error) => console.log(`Warning: Ad-hoc signing failed: ${error.message}`),
  );
}

async function addCatalogue(from: string, to: string): Promise<void> {
  if (!existsSync(from)) return console.log(`Warning: Pre-compiled Assets.car not found in resources/\n${FALLBACK}`);
  // The second callback turns a failed copy into a warning, so the caller still reaches the
  // signing step.
  await copyFile(from, to).then(
    () => console.log(`Liquid Glass icon copied: ${to}`),
    (error: Error) => console.log(`Warning: Could not copy Assets.car: ${error.message}\n${FALLBACK}`),
  );
}
