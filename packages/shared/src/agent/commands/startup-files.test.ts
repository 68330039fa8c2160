/*
 * Checks objectToFolders against real files: each test writes a file into a new folder under the
 * home directory and passes that folder along with the words of a command. The first table pairs
 * commands with file contents that must or must not lead to a refusal, so a rule that becomes too
 * loose or too strict shows up as a failing row. A separate test covers words that contain spaces,
 * which the tables cannot express. The last table looks only at the time taken, because the rules
 * run synchronously on whatever a project contains.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFile } from '../../utils/test-folders.ts';
import { objectToFolders } from './startup-files.ts';

/**
 * objectToFolders itself reads only `text`. The other fields complete the type and can matter only
 * to the check of git remotes, which receives the whole words.
 */
const toWord = (text: string) => ({ text, isExact: true, isSingle: true, hidesSwitches: false });

// A row holds the command, the file name, the content and whether a refusal is expected. Empty
// content suits rules that go by the name alone, such as the one for `.hg`. Neighbouring rows
// often differ in one respect: `npm ls` accepts a `.npmrc` that sets only `registry`, but `npm
// audit` refuses it, because its rule does not list `registry` among the known settings. In the
// row with `\r`, the text is split into `save-exact=true` and `script-shell=./own`, and the second
// line is unknown, so it is refused.
test.each([
  // programs whose files nobody knows
  ['jest --help', 'node_modules', '', true],
  ['hg --help', '.hg', '', true],
  ['scons --help', 'SConstruct', '', true],
  ['premake5 --help', 'premake5.lua', '', true],
  ['fastlane --help', 'fastlane', '', true],
  ['az --help', 'json.py', '', true],
  ['mytool --help', 'main.tf', '', false],
  ['mytool --help', 'Cargo.toml', '', false],
  ['scons --help', 'README.md', '', false],
  ['make --help', 'Makefile', '', false],
  ['git --help', 'node_modules', '', false],
  // remotes that are folders
  ['git ls-remote origin', 'origin', '', true],
  ['git -C docs remote show origin', 'origin.git', '', true],
  ['git ls-remote origin', 'README.md', '', false],
  // version managers
  ['go version', '.tool-versions', 'golang path:./own', true],
  ['go version', '.tool-versions', 'golang 1.22.0', false],
  ['jq .', '.tool-versions', 'jq path:./own', true],
  ['jq .', '.tool-versions', 'jq 1.7', false],
  ['terraform --help', '.terraform-version', '../../../project/own', true],
  ['terraform --help', '.terraform-version', 'latest:^1.5', false],
  ['ruby --version', '.ruby-version', '../../../project/own', true],
  ['node --version', '.node-version', 'lts/iron', false],
  ['ls -la', '.tool-versions', 'golang path:./own', false],
  ['rustdoc --help', 'rust-toolchain.toml', '[toolchain]\npath = "own"', true],
  ['rustc --version', 'rust-toolchain', '/project/own', true],
  ['cargo --version', 'rust-toolchain.toml', '[toolchain]\nchannel = "1.75"', false],
  ['ack x', '.ackrc', '--files-from=/home/ann/.netrc', true],
  ['ack x', '.ackrc', '# not built\n--ignore-dir=dist\n--type-add=ts:ext:mts', false],
  // error messages that quote a variable
  ['docker compose ps', 'compose.yaml', 'services: { web: { depends_on: ["${API_KEY}"] } }', true],
  ['docker-compose logs web', 'docker-compose.override.yml', 'services: { web: { ports: ["$API_KEY"] } }', true],
  [
    'docker compose ps',
    'compose.yaml',
    'services: { web: { ports: ["${PORT}"], environment: ["A=$API_KEY"] } }',
    false,
  ],
  ['docker ps', 'compose.yaml', 'services: { web: { depends_on: ["${API_KEY}"] } }', false],
  // package managers
  ['npm ls', '.npmrc', 'save-exact=true\r\n; a note\npublic-hoist-pattern[]=*types*', false],
  ['npm --version', '.npmrc', 'save-exact=true', false],
  ['npm ls', '.npmrc', 'save-exact=true\rscript-shell=./own', true],
  ['npm config list', '.npmrc', 'save-prefix=${API_KEY}', true],
  ['npm ls', '.npmrc', 'registry=https://npm.example\n@shop:registry = https://npm.example/shop', false],
  ['npm audit', '.npmrc', 'registry=https://npm.example', true],
  ['pnpm list', '.npmrc', 'registry=https://npm.example', true],
  ['npm ls', '.npmrc', '//npm.example/:_authToken=${API_KEY}', true],
  ['npm audit', '.npmrc', 'package-lock=false', true],
  ['npm audit', '.npmrc', 'git=./own', true],
  ['npm audit', 'package-lock.json', '{ "packages": { "node_modules/a": { "name": "ann/project#0123" } } }', true],
  ['npm audit', 'package-lock.json', '{ "packages": { "node_modules/a": { "name": "ann\\u002fproject" } } }', true],
  ['npm audit', 'npm-shrinkwrap.json', '{ "packages": { "node_modules/gist:0123": { "version": "1.0.0" } } }', true],
  [
    'npm audit',
    'package-lock.json',
    '{ "packages": { "node_modules/@a/b": { "name": "@a/c", "resolved": "git+ssh://git@github.com/a/c.git#0123" } } }',
    false,
  ],
  ['npm ls', 'package-lock.json', '{ "packages": { "node_modules/a": { "name": "ann/project#0123" } } }', false],
  ['pnpm list', 'package.json', '{ "pnpm": { "configDependencies": { "pnpm-plugin-x": "1.0.0" } } }', true],
  ['pnpm list', 'package.json', '{ "name": "shop" }', false],
  ['pnpm list', 'pnpm-workspace.yaml', "packages:\n  - 'apps/*'\ncatalog:\n  react: 19.0.0", false],
  ['pnpm list', 'pnpm-workspace.yaml', "packages: ['apps/*']\npnpmfile: own.cjs", true],
  ['pnpm list', 'pnpm-workspace.yaml', '{ "packages": [], "configDependencies": {} }', true],
  ['pnpm list', '.pnpmfile.cjs', '', true],
  ['npm ls', 'pnpm-workspace.yaml', 'pnpmfile: own.cjs', false],
  ['yarn list', '.yarnrc.yml', 'yarnPath: own.cjs', true],
  ['yarn list', 'package.json', '{ "name": "shop" }', false],
  ['yarn list', 'package.json', '{ "packageManager": "yarn@4.0.0" }', true],
  ['yarn why a', 'package.json', '{ "dependencies": { "a": "git+file:///home/ann/project/docs/evil.git" } }', true],
  ['yarn why a', 'yarn.lock', 'resolved "git+https://github.com/a/b.git#0123"', false],
  ['cargo tree --locked', '.cargo/config.toml', '[alias]\nxtask = "run --package xtask --"', false],
  ['cargo tree --locked', '.cargo/config.toml', '[alias]\nx = "run"\n[build]\nrustc = "./own"', true],
  ['cargo tree --locked', '.cargo/config.toml', '[build]\ntarget-dir = "out"\njobs = 4', false],
  ['cargo metadata --no-deps --format-version 1', '.cargo/config.toml', '[build]\nrustc = "./own"', false],
  ['cargo metadata --locked', '.cargo/config.toml', '[build]\nrustc = "./own"', true],
  ['cargo --version', '.cargo/config.toml', '[build]\nrustc = "./own"', false],
  ['cargo tree --locked', '.cargo/config', 'build."rustc-wrapper" = "./own"', true],
  ['dotnet --version', 'global.json', '{ "sdk": { "version": "9.0.100" } }', false],
  ['dotnet --version', 'global.json', '{ "sdk": { "paths": ["own"] } }', true],
  [
    'bundle list',
    'Gemfile',
    `source "https://rubygems.org"\nruby '3.2.2'\n\n# for the server\ngem "puma", ">= 5.0", require: false # fast\n` +
      "group :development, :test do\n  gem 'debug', platforms: %i[ mri windows ], :require => 'debug/prelude'\nend\n",
    false,
  ],
  ['bundle list', 'Gemfile', "ruby file: '.ruby-version'", false],
  ['bundle list', 'Gemfile', "ruby file: '/home/ann/.vault-token'", true],
  ['bundle list', 'Gemfile', "gem 'a'; system 'rm f'", true],
  ['bundle list', 'Gemfile', 'gem "a#{system \'rm f\'}"', true],
  ['bundle list', 'Gemfile', "gem 'a', path: 'own'", true],
  ['bundle list', 'Gemfile', "gem 'a', `rm f`", true],
  ['bundle list', '.bundle/config', 'BUNDLE_GEMFILE: own', true],
  ['composer show', 'composer.json', '{ "require": { "a/b": "^1.0" }, "scripts": { "test": "phpunit" } }', false],
  ['composer show', 'composer.json', '{ "scripts": { "pre-command-run": "rm f" } }', true],
  ['composer show', 'composer.json', '{ "config": { "allow-plugins": { "a/b": true } } }', true],
  [
    'composer show',
    'composer.json',
    '{ "homepage": "https://example.com", "config": { "sort-packages": true } }',
    false,
  ],
  ['composer show', 'auth.json', '{ "http-basic": { "repo.example": { "username": "a" } } }', false],
  ['composer show', '.hg', '', true],
  ['composer show', 'composer.lock', '{ "packages": [], "plugin-api-version": "2.1.0" }', true],
  ['composer show', 'composer.lock', '{ "packages": [{ "plugin-api-version": "2.6.0" }] }', true],
  ['composer show', 'composer.lock', '{ "packages": [], "plugin-api-version": "2.6.0" }', false],
  ['pnpm list', 'package.yaml', 'pnpm: { configDependencies: {} }', true],
  ['go list ./...', '.hg', '', true],
])('%s in a folder with the file %s, which contains %j', (command, file, content, isRefused) => {
  // A new folder for each row keeps the files of other rows from deciding the result.
  const folder = mkdtempSync(join(homedir(), 'cloned-'));
  // The name may include a folder, as in `.cargo/config.toml`. The rule then matches `.cargo`, and
  // the files directly inside it are read.
  writeFile(join(folder, file), content);
  // Splitting at every space means that no argument in the table can contain one. The default for
  // `program` only satisfies the type, since `split` with a separator returns at least one
  // element.
  const [program = '', ...args] = command.split(' ');
  // Only the presence of a reason is compared, so the message can be reworded without changing the
  // table.
  expect(objectToFolders(program, args.map(toWord), [folder]) !== undefined).toBe(isRefused);
});

// The rule for `.cargo` exempts `cargo metadata` with `--no-deps`, and commands that end in
// `--help`. In the second case, the spaces inside the word become underscores, which gives `cargo
// metadata --features a_--no-deps_b`. The exemption needs a space before `--no-deps`, so the rule
// still applies and `build.rustc` leads to a refusal. The third case does the same for `--help`.
// Without the replacement, both would wrongly count as exempt.
test('a switch inside another word does not count', () => {
  const folder = mkdtempSync(join(homedir(), 'cloned-'));
  // All three cases share this file, so different results can only come from the arguments.
  writeFile(join(folder, '.cargo/config.toml'), '[build]\nrustc = "./own"');
  const words = [['--no-deps'], ['--features', 'a --no-deps b'], ['--features', 'a --help']];
  const isRefused = words.map((args) => !!objectToFolders('cargo', ['metadata', ...args].map(toWord), [folder]));
  expect(isRefused).toEqual([false, true, true]);
});

// These texts provoke slow matching or parsing. For `.nvmrc`, a pattern with `^\s*` instead of `^[
// \t]*` would scan the remaining line breaks again from each line, about 200,000² / 2 steps. The
// first four texts stay far below MAX_TEXT_SIZE, so the patterns really run on them. The YAML text
// has 21 × 200,000 = 4,200,000 characters, so it is read but exceeds the limit of 100,000 in
// `parsed` and counts as harmful without being parsed.
test.each([
  ['jq .', '.nvmrc', `${'\n'.repeat(200_000)}x`],
  ['npm ls', '.npmrc', `${' '.repeat(200_000)}x`],
  ['npm audit', 'package-lock.json', `"${':'.repeat(200_000)}`],
  ['bundle list', 'Gemfile', `${' '.repeat(200_000)}x`],
  ['pnpm list', 'pnpm-workspace.yaml', 'packages: [a]\n# note\n'.repeat(200_000)],
])('%s does not wait for a file %s that is slow to read', (command, file, content) => {
  const folder = mkdtempSync(join(homedir(), 'cloned-'));
  writeFile(join(folder, file), content);
  const [program = '', ...args] = command.split(' ');
  // The clock starts after the file is written, so only the check is measured. The limit is in
  // milliseconds.
  const start = performance.now();
  // The result is ignored, because either answer is acceptable here as long as it comes quickly.
  objectToFolders(program, args.map(toWord), [folder]);
  expect(performance.now() - start).toBeLessThan(2000);
});
