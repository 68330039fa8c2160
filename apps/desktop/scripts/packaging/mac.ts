import { copyFile, cp, open, readdir, symlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { APP_ID, DEFAULT_DEEPLINK_SCHEME, PRODUCT_NAME, PROGRAM_ID } from '@zorva-agent/shared/branding';
import { afterPack, BUNDLE_NAME } from './after-pack.ts';
import { makeDiskImage } from './disk-image.ts';
import { type Environment, type Job, packFolder, put, Refusal, run } from './steps.ts';

// This code was not tested on macOS.

const PROGRAM = `#!/bin/sh
resources=\${0%/*}/../Resources
exec /usr/bin/osascript -l JavaScript "$resources/hand-on.js" "$resources/release/${PROGRAM_ID}"
`;

/**
 * macOS sends a clicked link to the application as an event and not as an argument. This script receives the event,
 * runs the launcher with the link and ends.
 */
const HAND_ON = `ObjC.import('Cocoa');
function run([launcher]) {
  const GET_URL = 0x4755524c;
  const DIRECT_OBJECT = 0x2d2d2d2d;
  let hasStarted = false;
  const start = (args) => {
    hasStarted = true;
    $.NSTask.launchedTaskWithLaunchPathArguments(launcher, args);
  };
  ObjC.registerSubclass({
    name: 'LinkHearer',
    methods: {
      'hear:reply:': {
        types: ['void', ['id', 'id']],
        implementation: (event) => start([event.paramDescriptorForKeyword(DIRECT_OBJECT).stringValue.js]),
      },
      'applicationDidFinishLaunching:': {
        types: ['void', ['id']],
        implementation: () => {
          if (!hasStarted) start([]);
          $.NSApp.terminate(null);
        },
      },
    },
  });
  const hearer = $.LinkHearer.alloc.init;
  const events = $.NSAppleEventManager.sharedAppleEventManager;
  $.NSApplication.sharedApplication.delegate = hearer;
  events.setEventHandlerAndSelectorForEventClassAndEventID(hearer, 'hear:reply:', GET_URL, GET_URL);
  $.NSApp.run;
}
`;

/**
 * Throws if the environment contains a password for notarization, but no keychain profile. Apple's tool would need the
 * password on its command line, where every user of the machine can read it.
 */
export function checkNotarization(env: Environment): void {
  if (!env.APPLE_APP_SPECIFIC_PASSWORD || env.APPLE_KEYCHAIN_PROFILE) return;
  throw new Refusal(
    'ERROR: Notarization needs APPLE_KEYCHAIN_PROFILE in place of APPLE_APP_SPECIFIC_PASSWORD\n' +
      'Make the profile once: xcrun notarytool store-credentials PROFILE',
  );
}

/**
 * Creates a disk image with the application. This works only on macOS. On other systems, creates an archive of the
 * unsigned bundle.
 */
export async function wrapForMac({ release, staged, scratch, compression, env }: Job, file: string): Promise<void> {
  const volume = join(scratch, 'volume');
  const bundle = join(volume, BUNDLE_NAME);
  const resources = join(bundle, 'Contents', 'Resources');
  await cp(staged, join(resources, 'release'), { recursive: true });
  await copyFile('apps/desktop/resources/icon.icns', join(resources, 'icon.icns'));
  await put(join(resources, 'hand-on.js'), HAND_ON);
  await put(join(bundle, 'Contents', 'MacOS', PROGRAM_ID), PROGRAM, 0o755);
  await put(join(bundle, 'Contents', 'Info.plist'), infoPlist(release.version));
  if (process.platform !== 'darwin') return packFolder(bundle, file, compression);

  await afterPack({ platform: release.platform, outputFolder: volume, projectFolder: resolve('apps/desktop') });
  await sign(bundle, env);
  await symlink('/Applications', join(volume, 'Applications'));
  await makeDiskImage(volume, scratch, file);
  await notarize(file, env);
}

async function sign(bundle: string, env: Environment): Promise<void> {
  const identity = env.APPLE_SIGNING_IDENTITY?.replace(/^Developer ID Application: /, '');
  if (!identity) return;
  console.log(`Using signing identity: ${identity}`);
  const entitlements = 'apps/desktop/scripts/packaging/entitlements.plist';
  const options = [
    '--force',
    '--timestamp',
    '--options',
    'runtime',
    '--entitlements',
    entitlements,
    '--sign',
    identity,
  ];
  // Signs each program on its own. The option `--deep` would not sign them, because it ignores the resources folder,
  // and the programs are in that folder.
  await run('codesign', [...options, ...(await findMachineCode(bundle)), bundle]);
}

async function findMachineCode(folder: string): Promise<string[]> {
  const found: string[] = [];
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const file = await open(path);
    const { buffer } = await file.read(Buffer.alloc(4)).finally(() => file.close());
    if (['cffaedfe', 'cafebabe'].includes(buffer.toString('hex'))) found.push(path);
  }
  return found;
}

async function notarize(image: string, env: Environment): Promise<void> {
  const profile = env.APPLE_KEYCHAIN_PROFILE;
  if (!profile) return;
  console.log('Notarization enabled');
  await run('xcrun', ['notarytool', 'submit', image, '--keychain-profile', profile, '--wait']);
  await run('xcrun', ['stapler', 'staple', image]);
}

function infoPlist(version: string): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
  <dict>
    <key>CFBundlePackageType</key><string>APPL</string>
    <key>CFBundleIdentifier</key><string>${APP_ID}</string>
    <key>CFBundleName</key><string>${PRODUCT_NAME}</string>
    <key>CFBundleExecutable</key><string>${PROGRAM_ID}</string>
    <key>CFBundleVersion</key><string>${version}</string>
    <key>CFBundleShortVersionString</key><string>${version}</string>
    <key>CFBundleIconFile</key><string>icon.icns</string>
    <key>CFBundleIconName</key><string>AppIcon</string>
    <key>LSUIElement</key><true/>
    <key>CFBundleURLTypes</key>
    <array>
      <dict>
        <key>CFBundleURLName</key><string>${APP_ID}</string>
        <key>CFBundleURLSchemes</key><array><string>${DEFAULT_DEEPLINK_SCHEME}</string></array>
      </dict>
    </array>
  </dict>
</plist>
`;
}
