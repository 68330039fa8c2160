import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ScriptTray } from './tray-script.ts';

// A stand-in for the program that runs the tray script, because the real scripts need macOS or Windows. It reports a
// click on the icon, and then a click on the menu item whose label equals the tooltip.
const host = `#!${process.execPath}
const { menu, tooltip } = JSON.parse(process.env.TRAY);
console.log('shown\\nactivate\\n' + menu.findIndex(({ label }) => label === tooltip));
process.stdin.resume().on('end', () => require('node:fs').writeFileSync(__filename + '.ended', ''));
`;

test.runIf(process.platform === 'linux')(
  'a script shows the icon, reports clicks and ends when it is removed',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'tray-script-'));
    const program = join(dir, 'powershell.exe');
    vi.stubEnv('PATH', `${dir}${delimiter}${process.env.PATH}`);
    const events: unknown[] = [];
    const options = {
      id: 'app',
      title: 'App',
      tooltip: '実行中',
      menu: [{ kind: 'separator' as const }, { kind: 'action' as const, label: '実行中', onClick: () => {} }],
      onActivate: () => events.push('activate'),
    };
    const create = () => new ScriptTray(options, (index) => events.push(index));

    expect(create().isShown).toBe(false); // a missing program must not throw

    writeFileSync(program, host, { mode: 0o755 });
    const tray = create();
    await expect.poll(() => events).toEqual(['activate', 1]);
    expect(tray.isShown).toBe(true);
    tray.remove();
    await expect.poll(() => existsSync(`${program}.ended`)).toBe(true);
    await expect.poll(() => tray.isShown).toBe(false);
    rmSync(dir, { recursive: true });
  },
);
