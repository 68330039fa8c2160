import { generateIcons } from '../apps/desktop/scripts/generate-icons.ts';

// Run `node scripts/run.mjs generate-icons` after changing an image that the playground's samples use.
const registry = 'apps/desktop/src/renderer/playground/registry';
generateIcons(
  { toolIcons: 'apps/desktop/resources/tool-icons', sourceMarks: `${registry}/source-marks` },
  `${registry}/sample-icons.ts`,
);
