import { expect, test } from 'vitest';
import { SAFE_MODE_CONFIG, type MergedPermissionsConfig } from '../../permissions/index.ts';
import { noSafePattern } from './hints.ts';
import { formatBashRejectionMessage } from './messages.ts';
import { getPathHint } from './path-hint.ts';
import { extractBashWriteTarget } from './write-target.ts';

const rule = (source: string, comment?: string) => ({ regex: new RegExp(source), source, comment });

const config: MergedPermissionsConfig = {
  ...SAFE_MODE_CONFIG,
  readOnlyBashPatterns: [
    rule('^git\\s+((-[A-Za-z]|--[a-z]+)(\\s+[^\\s-]\\S*)?\\s+)*(status|log|show)\\b', 'Git status, log and show'),
    rule('^docker\\s+(ps|images)\\b', 'Look at containers'),
    rule('^x{2,3}(?=y)[yz]+\\x41\\b$'),
  ],
  permissionPaths: { workspacePath: '/w/permissions.json', appDefaultPath: '/c/default.json', docsPath: '/d.md' },
};

test('the message for a command without a rule names the closest rule and the files with rules', () => {
  const reason = noSafePattern('git push origin', config.readOnlyBashPatterns);
  expect(formatBashRejectionMessage(reason, config))
    .toBe(`Bash command \`git push origin\` is not in the read-only allowlist.

Matched: \`git \` (4 chars)
Failed at: \`push\` (position 4)

Pattern: Git status, log and show

To see what commands are allowed in Explore mode, read:
  • /w/permissions.json
  • /c/default.json

To understand the permission system and how to customize:
  • /d.md

Switch to Ask or Allow All mode (SHIFT+TAB) to run it.`);
});

test.each([
  ['git -C /a lgo', 11, undefined],
  ['git shwo x', 6, undefined],
  ['git stauts', 7, undefined],
  ['docker -H a ps', 7, 'or use: `docker a ...`'],
  ['docker --tls', 7, 'a subcommand after `docker`'],
  ['xxy', 3, undefined],
  ['xxxyzyA B', 7, undefined],
  ['xz', undefined, undefined],
])('the closest rule accepts %j up to character %s', (command, failedAtPosition, suggestion) => {
  const { mismatchAnalysis } = noSafePattern(command, config.readOnlyBashPatterns);
  expect(mismatchAnalysis?.failedAtPosition).toBe(failedAtPosition);
  if (suggestion) expect(mismatchAnalysis?.suggestion).toContain(suggestion);
  else expect(mismatchAnalysis?.suggestion).toBeUndefined();
});

test('a misspelt subcommand gets a suggestion', () => {
  const patterns = [rule('^gh (view|list)\\b', 'Look at a list')];
  expect(noSafePattern('gh lst', patterns).mismatchAnalysis).toMatchObject({
    matchedPrefix: 'gh l',
    failedToken: 'st',
  });
  expect(noSafePattern('gh lits', [rule('^gh v', 'list')]).mismatchAnalysis?.suggestion).toBe(
    'Did you mean `gh list` instead of `gh lits`?',
  );
});

test("rules with the program's name are shown if none accepts the start of the command", () => {
  const message = (source: string) =>
    formatBashRejectionMessage(noSafePattern('ls', [rule(source, 'Why')]), SAFE_MODE_CONFIG).split('\n');
  const short = `^q${'ls'.repeat(39)}`;
  expect(message(short)).toContain(`  Pattern: \`${short}\``);
  expect(message(`${short}x`)).toContain(`  Pattern: \`${short.slice(0, 77)}...\``);
  expect(message('^q').slice(1)).toEqual(['', '', 'Switch to Ask or Allow All mode (SHIFT+TAB) to run it.']);
});

const plans = '/home/a/.zorva-agent/workspaces/w/sessions/Ab-1/plans';

test.each([
  ['/home/a/.zorva-agent/workspaces/w/sessions/ab-1/x.md', 'subfolder'],
  ['/home/a/.zorva-agent/workspaces/w/sessions/cd-2/plans/x.md', 'Current session is "Ab-1".'],
  ['C:\\Users\\a\\.zorva-agent\\workspaces\\w\\x.md', 'not the workspace root'],
  ['/tmp/x.md', 'Use plansFolderPath or dataFolderPath'],
  ['/home/a/.zorva-agent/config.json', null],
])('the hint for a write to %s', (target, hint) => {
  if (hint === null) expect(getPathHint(target, plans)).toBeNull();
  else expect(getPathHint(target, plans)).toContain(hint);
});

test.each([
  ['echo x > /tmp/a.txt', '/tmp/a.txt'],
  ['echo x >> "/tmp/a b.txt"', '/tmp/a b.txt'],
  ["bash -c 'ls -la > /tmp/a.txt'", '/tmp/a.txt'],
  ['make 2>&1 > build.log', 'build.log'],
  ['ls 2>/dev/null', null],
  ["ls | Out-File -FilePath 'C:\\a b.txt'", 'C:\\a b.txt'],
  ["ls | out-file 'a.txt'", 'a.txt'],
  ['powershell -Command "Set-Content -Path \\"C:\\a\\b.txt\\" x"', 'C:\\a\\b.txt'],
  ['git status', null],
])('%s writes to %s', (command, target) => expect(extractBashWriteTarget(command)).toBe(target));
