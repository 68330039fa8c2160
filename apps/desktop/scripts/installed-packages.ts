import type { Target } from '../src/main/updates/release.ts';

export interface OutsidePackage {
  name: string;
  /** What a release needs of it besides its package.json and its licence; everything when this is absent. */
  files?(target: Target): string[];
  /** It needs the packages that it names: those that fit the target come along, whole. */
  withDependencies?: boolean;
}

/**
 * The packages that stay outside the bundle, because they are programs or are found by their place. Everything else is
 * inside it, in a checkout as in a release. A release ships these and no others.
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

/** The Codex and Copilot programs. No code imports these packages; they are looked up by name. */
export function programPackages({ platform, arch }: Target): OutsidePackage[] {
  return [{ name: `@openai/codex-${platform}-${arch}` }, { name: `@github/copilot-sdk-${platform}-${arch}` }];
}

/** Bundled packages load these for what we never ask of them: PDF, text recognition, printing, a runtime in-process. */
export const UNUSED_PACKAGES = ['pdfjs-dist', 'tesseract.js', 'puppeteer', 'koffi'];
