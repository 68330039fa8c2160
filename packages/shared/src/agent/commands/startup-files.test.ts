import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { objectToFolders } from './startup-files.ts';

test.each([
  ['rustdoc --help', 'rust-toolchain.toml', '', true],
  ['jest --help', 'node_modules', '', true],
  ['hg --help', '.hg', '', true],
  ['scons --help', 'SConstruct', '', true],
  ['premake5 --help', 'premake5.lua', '', true],
  ['fastlane --help', 'fastlane', '', true],
  ['scons --help', 'README.md', '', false],
  ['make --help', 'Makefile', '', false],
  ['git ls-remote origin', 'origin', '', true],
  ['git -C docs remote show origin', 'origin.git', '', true],
  ['git ls-remote origin', 'README.md', '', false],
  ['git --help', 'node_modules', '', false],
  ['go version', '.tool-versions', 'golang path:./own', true],
  ['go version', '.tool-versions', 'golang 1.22.0', false],
  ['ruby --version', '.ruby-version', '../../../project/own', true],
  ['node --version', '.node-version', 'lts/iron', false],
  ['go list ./...', '.hg', '', true],
  ['ls -la', '.tool-versions', 'golang path:./own', false],
  ['pnpm list', 'package.json', '{ "pnpm": { "configDependencies": { "pnpm-plugin-x": "1.0.0" } } }', true],
  ['pnpm list', 'package.json', '{ "name": "shop" }', false],
  ['yarn list', 'package.json', '{ "name": "shop" }', false],
])('%s in a folder with the file %s, which contains %j', (command, file, content, isRefused) => {
  const folder = mkdtempSync(join(homedir(), 'cloned-'));
  writeFileSync(join(folder, file), content);
  const [program = '', ...args] = command.split(' ');
  const words = args.map((text) => ({ text, isExact: true, isSingle: true, hidesSwitches: false }));
  expect(objectToFolders(program, words, [folder]) !== undefined).toBe(isRefused);
});
