import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { PRODUCT_NAME } from '@zorva-agent/shared/branding';
import { BUNDLE_NAME } from './after-pack.ts';
import { run } from './steps.ts';

// This code was not tested on macOS.

const BACKGROUND = 'apps/desktop/resources/dmg-background.tiff';

/**
 * Arranges the window of the disk image. The background is 540 by 380 points. Its arrow points from the application's
 * icon to the icon of the "Applications" folder.
 */
const ARRANGE = `on run {mountPoint}
  set root to POSIX file mountPoint as alias
  set backdrop to POSIX file (mountPoint & "/.background/background.tiff") as alias
  tell application "Finder"
    open root
    set shown to container window of root
    set current view of shown to icon view
    set toolbar visible of shown to false
    set bounds of shown to {200, 120, 740, 528}
    set looks to icon view options of shown
    set arrangement of looks to not arranged
    set icon size of looks to 96
    set background picture of looks to backdrop
    set position of item "${BUNDLE_NAME}" of root to {140, 190}
    set position of item "Applications" of root to {400, 190}
    close shown
  end tell
end run`;

/**
 * Creates the disk image. Only the Finder can set the window's background. If the Finder cannot be used, as on a build
 * server, the window has no background.
 */
export async function makeDiskImage(volume: string, scratch: string, file: string): Promise<void> {
  const create = (format: string, image: string) =>
    run('hdiutil', ['create', '-volname', PRODUCT_NAME, '-srcfolder', volume, '-format', format, image]);
  const draft = join(scratch, 'draft.dmg');
  await cp(BACKGROUND, join(volume, '.background', 'background.tiff'));
  try {
    await create('UDRW', draft);
    await arrangeWindow(draft, join(scratch, 'mounted'));
  } catch (error) {
    console.log(`Warning: The disk image gets no background: ${reasonOf(error)}`);
    await rm(join(volume, '.background'), { recursive: true });
    return create('UDZO', file);
  }
  await run('hdiutil', ['convert', draft, '-format', 'UDZO', '-o', file]);
}

async function arrangeWindow(image: string, mountPoint: string): Promise<void> {
  await run('hdiutil', ['attach', image, '-noautoopen', '-mountpoint', mountPoint]);
  try {
    await run('osascript', ['-e', ARRANGE, mountPoint]);
  } finally {
    await run('hdiutil', ['detach', mountPoint, '-force']);
  }
}
