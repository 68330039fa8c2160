import type { Target } from '../src/main/updates/release.ts';

export interface OutsidePackage {
  name: string;
  /** The files that a release needs besides package.json and the licence. If missing, the whole package is needed. */
  files?(target: Target): string[];
  /** Also ships the package's dependencies that match the target platform, completely. */
  withDependencies?: boolean;
}

/**
 * The packages that are not bundled, because they are programs or are looked up by their path. All others are bundled,
 * in a checkout as well as in a release. A release ships only these packages.
 */
export const OUTSIDE_PACKAGES: OutsidePackage[] = [
  {
    name: '@anthropic-ai/claude-agent-sdk',
    files: ({ platform, arch }) => [
      'sdk.mjs',
      'cli.js',
      'vendor/ripgrep/COPYING',
      `vendor/ripgrep/${arch}-${platform}`,
    ],
  },
  { name: 'bun', files: () => [] },
  { name: 'mvdan-sh' },
  { name: 'sharp', withDependencies: true },
];

/** Returns the packages with the Codex and Copilot programs. No code imports them; they are looked up by name. */
export function programPackages({ platform, arch }: Target): OutsidePackage[] {
  return [{ name: `@openai/codex-${platform}-${arch}` }, { name: `@github/copilot-sdk-${platform}-${arch}` }];
}

/**
 * Packages that bundled code can load, but only for features that we do not use: PDF, text recognition, printing, and a
 * runtime inside our process.
 */
export const UNUSED_PACKAGES = ['pdfjs-dist', 'tesseract.js', 'puppeteer', 'koffi'];
