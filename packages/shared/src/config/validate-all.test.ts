/*
 * Tests how a path is matched to a kind of configuration file, how new content is passed to the
 * check of that kind, and how a whole workspace is checked. The detection tests need no files,
 * because only the text of the path counts. The last test works on disk: it removes the
 * configuration folder and creates a workspace in the home folder.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import {
  detectAppConfigFileType,
  detectConfigFileType,
  validateAll,
  validateConfigFileContent,
  type ConfigFileDetection,
} from './validate-all.ts';

// Each row gives the workspace, the path and the expected fields. "/w/ws2/hooks.json" begins with
// the text "/w/ws" but is not below that folder, and the workspace's own config.json is a known
// file for which no check is registered.
test.each<[string, string, Partial<ConfigFileDetection> | null]>([
  ['/w/ws', '/w/ws/sources/gh/config.json', { type: 'source', slug: 'gh', displayFile: 'sources/gh/config.json' }],
  ['/w/ws/', '/w/ws/skills/My Skill/SKILL.md', { type: 'skill', slug: 'My Skill' }],
  ['C:\\w\\ws', 'C:\\w\\ws\\labels\\config.json', { type: 'labels', displayFile: 'labels/config.json' }],
  ['/w/ws', '/w/ws/permissions.json', { type: 'permissions', slug: undefined }],
  ['/w/ws', '/w/ws/sources/gh/permissions.json', { type: 'permissions', slug: 'gh' }],
  ['/w/ws', '/w/ws/sources/a/b/config.json', null],
  ['/w/ws', '/w/ws/config.json', null],
  ['/w/ws', '/w/ws2/hooks.json', null],
  ['/w/ws', '/w/ws', null],
])('in %s, %s', (root, path, detected) => {
  const detection = detectConfigFileType(path, root);
  if (detected) expect(detection).toMatchObject(detected);
  else expect(detection).toBeNull();
});

test('in the configuration folder, only the list of tool icons is checked', () => {
  expect(detectAppConfigFileType(join(CONFIG_DIR, 'tool-icons/tool-icons.json'))).toMatchObject({ type: 'tool-icons' });
  expect(detectAppConfigFileType(join(CONFIG_DIR, 'config.json'))).toBeNull();
});

test('each kind of file has its own check, which names the file', () => {
  const paths = [
    'sources/a/config.json',
    'skills/a/SKILL.md',
    'statuses/config.json',
    'labels/config.json',
    'views.json',
    'hooks.json',
    'sources/a/permissions.json',
    'tool-icons/tool-icons.json',
  ];
  const files = paths.map((path) => {
    // The first seven paths are found in the workspace. The tool icons are not a workspace file,
    // so the first call returns null and the second one finds them.
    const detection = detectConfigFileType(`/w/${path}`, '/w') ?? detectAppConfigFileType(join(CONFIG_DIR, path));
    // An empty array is valid JSON but not valid content for these files, so each check has to
    // report an error.
    return detection && validateConfigFileContent(detection, '[]').errors[0]?.file;
  });
  // The check of a source names just "config.json"; the other seven give the path relative to the
  // folder.
  expect(files).toEqual(['config.json', ...paths.slice(1)]);
});

test('checks all files of the application and of a workspace', () => {
  const root = join(homedir(), 'workspace');
  mkdirSync(join(root, 'sources/a'), { recursive: true });
  writeFileSync(join(root, 'hooks.json'), '{');
  const files = (...roots: string[]) => {
    const { errors, warnings } = validateAll(...roots);
    return [errors, warnings].map((issues) => issues.map(({ file }) => file));
  };
  // Without this folder, the application's own files are all missing: that is an error for
  // config.json and a warning for the other two.
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  const own = [['config.json'], ['preferences.json', 'tool-icons/tool-icons.json']];
  expect(files()).toEqual(own);
  // The source folder without a config.json and the broken hooks.json are errors. The remaining
  // files are merely absent, which gives warnings, in the order in which `validateAll` runs its
  // checks.
  expect(files(root, root)).toEqual([
    ['config.json', 'sources/a/config.json', 'hooks.json'],
    [
      'preferences.json',
      'tool-icons/tool-icons.json',
      'skills/',
      'statuses/config.json',
      'labels/config.json',
      'views.json',
      'permissions/default.json',
      'permissions.json',
      'sources/a/permissions.json',
    ],
  ]);
});
