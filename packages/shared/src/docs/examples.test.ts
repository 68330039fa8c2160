import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { validateThemeContent } from '../config/theme-files.ts';
import { getAppThemesDir } from '../config/themes.ts';
import { detectAppConfigFileType, detectConfigFileType, validateConfigFileContent } from '../config/validate-all.ts';
import { loadProviderDomainsCache } from '../icons/index.ts';
import { parseGuideMarkdown } from '../sources/index.ts';
import { expandPath } from '../utils/index.ts';

// Agents copy the example files in the guides, so these files must be valid. In a guide, an example is a code block
// after a line that contains only the path of the file, such as "`labels/config.json`:".

const shownFile = /^`([^`\n]+)`:\n\n(`{3,})\w+\n([^]*?)^\2$/gm;

const guides = ['sources', 'skills', 'permissions', 'statuses', 'labels', 'hooks', 'themes', 'tool-icons'];

test.each(guides)('the example files in the guide to %s are valid', (name) => {
  const guide = readFileSync(new URL(`../../../../apps/desktop/resources/docs/${name}.md`, import.meta.url), 'utf8');
  expect(guide.replace(shownFile, ''), 'a block without the path of its file').not.toContain('```');
  for (const [, path = '', , content = ''] of guide.matchAll(shownFile)) {
    expect(findFaults(path, content), path).toEqual([]);
  }
});

function findFaults(path: string, content: string): unknown[] {
  const workspaceRoot = '/workspace';
  const file = path.startsWith('~') ? expandPath(path) : join(workspaceRoot, path);
  const configFile = detectConfigFileType(file, workspaceRoot) ?? detectAppConfigFileType(file);
  if (configFile) {
    const { errors, warnings } = validateConfigFileContent(configFile, content);
    // The example explains the mode "allow-all", so this one warning is expected.
    return [...errors, ...warnings.filter(({ message }) => !message.startsWith('permissionMode "allow-all"'))];
  }
  if (dirname(file) === getAppThemesDir()) return validateThemeContent(content).errors;
  if (file.endsWith('/guide.md')) {
    const { scope, guidelines, context, apiNotes, cache } = parseGuideMarkdown(content);
    return [scope, guidelines, context, apiNotes, cache].filter((section) => !section);
  }
  if (path !== '~/.zorva-agent/provider-domains.json') return ['no file of ours'];
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return Object.keys(loadProviderDomainsCache()).length > 0 ? [] : ['no provider domains'];
}
