/*
 * Checks the escaping of .desktop files twice: against the exact expected text, and by letting
 * `gio` start a program from such a file and comparing the arguments that arrive.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { desktopEntry, execValue } from './desktop-entry.ts';

const dir = mkdtempSync(join(tmpdir(), 'desktop-entry-'));
afterAll(() => rmSync(dir, { recursive: true }));

test('quotes and escapes what a desktop would interpret', () => {
  // The argument `"$HOME\` passes two layers. `execValue` puts a backslash before the quote, the
  // dollar sign and the backslash, then `desktopEntry` doubles each backslash, so the last one
  // ends up as four.
  const command = ['/usr/bin/node', '--a=b', 'C D', '', '100%u', '"$HOME\\', '\n'];
  expect(desktopEntry({ Name: 'App\nTerminal=true', Exec: execValue(command) }).split('\n')).toEqual([
    '[Desktop Entry]',
    'Type=Application',
    String.raw`Name=App\nTerminal=true`,
    String.raw`Exec=/usr/bin/node --a=b "C D" "" 100%%u "\\"\\$HOME\\\\" "\n"`,
    '',
  ]);
});

const hasGio = spawnSync('gio', ['version']).status === 0;

test.skipIf(!hasGio)('a desktop starts the very command (needs gio)', async () => {
  const script = join(dir, 'write arguments.mjs');
  const output = join(dir, 'arguments');
  // Writes to another file and renames it, so that the test cannot read half of the JSON.
  writeFileSync(
    script,
    `import { renameSync, writeFileSync } from 'node:fs';
     const [output, ...rest] = process.argv.slice(2);
     writeFileSync(output + '.part', JSON.stringify(rest));
     renameSync(output + '.part', output);`,
  );
  const file = join(dir, 'app.desktop');
  const args = ['plain', '', 'a b', `'"\\$HOME \`x\` %u %%`, '漢字 ~ * ? #', 'new\nline\ttab\r', ';&|<>()'];
  // The placeholder is added after `execValue`, which would turn it into `%%u`, plain text instead
  // of the link.
  const Exec = `${execValue([process.execPath, script, output, ...args])} %u`;
  writeFileSync(file, desktopEntry({ Name: 'App', Exec }));
  execFileSync('gio', ['launch', file, 'app://link?a&b']);
  // The program may still be running when `gio` returns. Until the file exists, reading it throws,
  // and `poll` tries again.
  await expect.poll(() => JSON.parse(readFileSync(output, 'utf8'))).toEqual([...args, 'app://link?a&b']);
});
