import type { Target } from '../src/main/updates/release.ts';

export interface OutsidePackage {
  name: string;
  /**
   * The files that a release needs, besides package.json and the licence. If missing, the release contains the whole
   * package.
   */
  files?(target: Target): string[];
  /** If true, the release also contains all dependencies of the package that match the target platform. */
  withDependencies?: boolean;
}

/**
 * The packages that are not bundled, because they are programs or are looked up by their path. A release contains only
 * these packages as separate folders. All other packages are bundled, even in a checkout.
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
 * Packages that a release does not contain. Bundled code can load them, but only for features that we do not use: PDF,
 * text recognition, printing, and a runtime inside our process.
 */
export const UNUSED_PACKAGES = ['pdfjs-dist', 'tesseract.js', 'puppeteer', 'koffi'];
