import { existsSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { generateIcons, generateInstallerBackground } from '../apps/desktop/scripts/icons.ts';

// `npm run icons -- [picture]` creates the application's icons from an image. Without an argument, it uses source.png
// in the resources folder.
const resources = 'apps/desktop/resources';
const [given] = process.argv.slice(2);
const picture = given ? resolve(process.env.INIT_CWD ?? '', given) : resolve(resources, 'source.png');

if (!existsSync(picture)) {
  console.error(`Error: Source file '${given ?? 'source.png'}' not found\nUsage: npm run icons -- [picture]`);
  process.exit(1);
}
console.log(`Generating icons from: ${picture}`);
const files = [...(await generateIcons(picture, resources)), ...(await generateInstallerBackground(resources))];
console.log('✅ Icons generated:');
for (const file of files) console.log(`  ${file} (${Math.ceil(statSync(file).size / 1024)} KB)`);
console.log(
  'Next steps:\n  1. `npm start` copies them into the build.\n  2. `npm run release` gives each platform its own.',
);
