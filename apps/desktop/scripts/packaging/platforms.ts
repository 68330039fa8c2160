import { wrapForLinux } from './linux.ts';
import { checkNotarization, wrapForMac } from './mac.ts';
import { writeShellLauncher } from './shell-scripts.ts';
import type { Environment, Job } from './steps.ts';
import { compileWindowsLauncher, wrapForWindows } from './windows.ts';

export interface Platform {
  /** The name of the platform in Node and in the file names of releases. */
  id: 'linux' | 'darwin' | 'win32';
  /** The name of the platform on the command line. */
  word: string;
  /** The processors for which releases can be built. The first one is the default. */
  architectures: [string, ...string[]];
  /** The type of file that `wrap` creates. */
  artefact: { kind: string; extension: string };
  tool?: { program: string; advice: string };
  /** Checks the settings before anything is built. Throws if one is wrong. */
  check?(env: Environment): void;
  writeLauncher(folder: string): Promise<void>;
  /** Creates the file with which people install the application. */
  wrap(job: Job, file: string): Promise<void>;
}

export const PLATFORMS: Platform[] = [
  {
    id: 'linux',
    word: 'linux',
    architectures: ['x64', 'arm64'],
    artefact: { kind: 'Debian package', extension: '.deb' },
    tool: { program: 'dpkg-deb', advice: 'the package dpkg (on macOS: brew install dpkg)' },
    writeLauncher: writeShellLauncher,
    wrap: wrapForLinux,
  },
  {
    id: 'darwin',
    word: 'mac',
    architectures: ['arm64', 'x64'],
    artefact:
      process.platform === 'darwin'
        ? { kind: 'DMG', extension: '.dmg' }
        : { kind: 'Unsigned application', extension: '.app.tar.gz' },
    check: checkNotarization,
    writeLauncher: writeShellLauncher,
    wrap: wrapForMac,
  },
  {
    id: 'win32',
    word: 'win',
    architectures: ['x64'],
    artefact: { kind: 'Installer', extension: '.exe' },
    tool: {
      program: 'makensis',
      advice: 'NSIS (apt install nsis, brew install makensis, or winget install NSIS.NSIS)',
    },
    writeLauncher: compileWindowsLauncher,
    wrap: wrapForWindows,
  },
];
