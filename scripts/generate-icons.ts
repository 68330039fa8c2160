import { generateIcons } from '../apps/desktop/scripts/generate-icons.ts';

// node scripts/run.mjs generate-icons: after a change to the pictures that the playground's samples show.
const registry = 'apps/desktop/src/renderer/playground/registry';
generateIcons(
  { toolIcons: 'apps/desktop/resources/tool-icons', sourceMarks: `${registry}/source-marks` },
  `${registry}/sample-icons.ts`,
);
