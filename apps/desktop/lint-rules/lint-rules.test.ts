/*
 * Checks the lint rules end to end: it runs the real linter once over small code samples in a
 * temporary folder and compares what it reports with what each sample lists. The `beforeAll` hook
 * copies the configuration and the rules there, writes the samples, and keeps the parsed output in
 * `diagnostics`. The tests do not run the linter themselves; they pick their own sample's entries
 * out of that shared list by file name. So `caseFile` must give the same path when a sample is
 * written and when its results are looked up.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';

const repository = fileURLToPath(new URL('../../..', import.meta.url));
/**
 * Found through Node's module resolution, so it does not matter which `node_modules` folder holds
 * the package.
 */
const linter = join(dirname(createRequire(import.meta.url).resolve('oxlint/package.json')), 'bin/oxlint');

/** A file name, its code, and each part of the code that must be reported. */
type Case = [file: string, code: string, ...reported: string[]];

const page = 'apps/desktop/src/renderer/Page.tsx';
const appShell = 'apps/desktop/src/renderer/AppShell.tsx';
const main = 'apps/desktop/src/main/sessions.ts';

/**
 * Each key is the severity and rule code exactly as the tests rebuild them from the linter's
 * output, so a changed severity fails too. A case without reported parts asserts that its code is
 * accepted. Findings of other rules count as well, so a sample must not break a second rule by
 * accident.
 */
const cases: Record<string, Case[]> = {
  'error zorva-links(no-direct-file-open)': [
    [page, 'window.appBridge.openFile(file)', 'window.appBridge.openFile(file)'],
    [page, 'window.appBridge?.openFile(file)', 'window.appBridge?.openFile(file)'],
    [page, 'appBridge.openFile(file); window.appBridge["openFile"](file); open(window.appBridge.openFile)'],
    [
      page,
      '// oxlint-disable-next-line zorva-links/no-direct-file-open -- a folder\nwindow.appBridge.openFile(folder)',
    ],
    ['apps/desktop/src/renderer/App.tsx', 'window.appBridge.openFile(file)'],
    ['apps/desktop/src/renderer/useLinkInterceptor.ts', 'window.appBridge.openFile(file)'],
    ['apps/desktop/src/renderer/MyApp.tsx', 'window.appBridge.openFile(file)', 'window.appBridge.openFile(file)'],
  ],
  'error zorva-agent(no-direct-navigation-state)': [
    [appShell, 'const onClick = () => setSidebarMode(mode)', 'setSidebarMode(mode)'],
    [appShell, 'const handleSidebarNavigate = wrap(() => modes.forEach(() => setSidebarMode(mode)))'],
    [appShell, 'function handleSidebarNavigate() { setSidebarMode(mode) }'],
    [appShell, 'view.setSidebarMode(mode)'],
    ['apps/desktop/src/renderer/AppShellContext.tsx', 'setSidebarMode(mode)'],
  ],
  'error zorva-platform(no-direct-platform-check)': [
    [page, 'show(navigator.platform)', 'navigator.platform'],
    [page, 'show(window.navigator.platform, navigator["platform"])'],
    ['apps/desktop/src/renderer/lib/platform.ts', 'show(navigator.platform)'],
  ],
  'warning zorva-paths(no-hardcoded-path-separator)': [
    [main, "file.startsWith(folder + '/')", "folder + '/'"],
    [main, "file.endsWith(folder + '\\\\')", "folder + '\\\\'"],
    [main, "file.startsWith(folder + '/' + name); file.startsWith('/' + folder); file.startsWith(`${folder}/`)"],
    [main, "file.indexOf(folder + '/'); file.includes(folder + '//')"],
  ],
  'error zorva-paths(no-encoded-path)': [
    ...[main, 'apps/desktop/e2e/a.test.ts', 'packages/shared/src/a.test.ts', 'scripts/a.ts'].map<Case>((file) => [
      file,
      "read(new URL('a.txt', import.meta.url).pathname)",
      "new URL('a.txt', import.meta.url).pathname",
    ]),
    [main, "read(new URL('a.txt', import.meta.url)); show(new URL(address).pathname, new URL('/a', address).pathname)"],
  ],
  'error zorva-sources(no-inline-source-auth-check)': [
    [main, 'source.config.isAuthenticated = true', 'source.config.isAuthenticated'],
    [main, 'show(item.source.config?.isAuthenticated)', 'item.source.config?.isAuthenticated'],
    [main, 'show(config.isAuthenticated, source.config["isAuthenticated"])'],
    ['apps/desktop/src/main/storage.ts', 'show(source.config.isAuthenticated)'],
    ['apps/desktop/src/main/source-credential-manager.ts', 'source.config.isAuthenticated = true'],
  ],
  'warning zorva-agent(no-localstorage)': [
    [page, 'localStorage.getItem(key)', 'localStorage.getItem'],
    [page, 'window.localStorage.setItem(key, value)', 'window.localStorage.setItem', 'localStorage'],
    [page, 'show(window.localStorage)', 'localStorage'],
    [page, 'const storage = localStorage', 'localStorage'],
    [page, 'show(frame.localStorage, { localStorage: 1 })', 'localStorage', 'localStorage'],
    [page, 'let storage: localStorage'],
    ['apps/desktop/scripts/build.ts', 'localStorage.clear()'],
    ['apps/desktop/dist/src/main.ts', 'localStorage.clear()'],
  ],
  'error react-hooks(rules-of-hooks)': [[page, 'function Page({ id }) { if (id) useEffect(open) }', 'useEffect(open)']],
  'warning react-hooks(exhaustive-deps)': [[page, 'function Page({ id }) { useEffect(() => open(id), []) }', 'id']],
  'error eslint(no-restricted-imports)': [
    [page, "import 'react-hotkeys-hook'", "import 'react-hotkeys-hook'"],
    ['packages/core/src/a.ts', "import '@zorva-agent/shared/labels'", "import '@zorva-agent/shared/labels'"],
    ['packages/core/src/a.ts', "import '../../shared/src/labels.ts'", "import '../../shared/src/labels.ts'"],
    ['packages/core/src/a.ts', "import './b.ts'; import '../src/b.ts'; import 'node:path'"],
    ['packages/shared/src/a.ts', "import '@zorva-agent/shell'", "import '@zorva-agent/shell'"],
    ['packages/shared/src/a.ts', "import '../../../apps/desktop/src/a.ts'", "import '../../../apps/desktop/src/a.ts'"],
    ['packages/shared/src/a.ts', "import '@zorva-agent/core'; import '@config/paths.ts'"],
    ['packages/ui/src/a.tsx', "import '@/lib/platform'", "import '@/lib/platform'"],
  ],
  'error eslint(no-console)': [
    [main, 'console.warn(error)', 'console.warn'],
    ['packages/shared/src/a.ts', 'console.error(error)', 'console.error'],
    [page, 'console.error(error)'],
  ],
  'error eslint(no-debugger)': [
    ['packages/core/src/a.ts', 'debugger', 'debugger'],
    [page, 'debugger'],
  ],
};

/**
 * The part of the linter's JSON output that the tests read. The span gives the place of the
 * reported code within the sample. The samples are plain ASCII, so byte and character positions
 * are the same.
 */
interface Diagnostic {
  code: string;
  severity: string;
  filename: string;
  labels: [{ span: { offset: number; length: number } }];
}

let root: string;
let diagnostics: Diagnostic[];

// Each case gets its own folder, so that the linter can check all cases in one run.
function caseFile(file: string, code: string): string {
  // The hash goes between folder and file name, because rules judge a file by its base name or by
  // parts of its path. `apps/desktop/src/renderer/Page.tsx` becomes
  // `apps/desktop/src/renderer/<hash>/Page.tsx`. Two cases with the same file and code would share
  // one path, and so their findings.
  return `${dirname(file)}/${createHash('sha1').update(code).digest('hex')}/${basename(file)}`;
}

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'lint-'));
  // The copies keep their relative places, so that relative paths in the configuration still lead
  // to the rules. Findings in the copied files themselves do no harm, because the tests look only
  // at sample paths.
  for (const part of ['.oxlintrc.json', 'apps/desktop/.oxlintrc.json', 'apps/desktop/lint-rules']) {
    cpSync(join(repository, part), join(root, part), { recursive: true });
  }
  // Flattens one level: the groups are merged, but each case stays a tuple.
  for (const [file, code] of Object.values(cases).flat()) {
    const path = join(root, caseFile(file, code));
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, code);
  }
  // Running in `root` makes the reported file names relative to it, as `caseFile` returns them.
  // The exit status is not checked, because many samples contain errors on purpose. If the output
  // is not JSON, parsing throws and the hook fails.
  const { stdout } = spawnSync(process.execPath, [linter, '--format=json'], { cwd: root, encoding: 'utf8' });
  diagnostics = JSON.parse(stdout).diagnostics;
});

afterAll(() => rmSync(root, { recursive: true }));

describe.each(Object.entries(cases))('%s', (finding, group) => {
  test.each(group)('%s: %s', (file, code, ...reported) => {
    const found = diagnostics
      .filter(({ filename }) => filename === caseFile(file, code))
      .map(({ severity, code: rule, labels: [{ span }] }) => {
        // Cuts the reported text out of the sample. For `show(navigator.platform)`, offset 5 and
        // length 18 give `navigator.platform`.
        return `${severity} ${rule}: ${code.slice(span.offset, span.offset + span.length)}`;
      });
    // Compares whole lists, so a missing, additional or reordered finding fails.
    // `window.localStorage.setItem(key, value)` must give the whole member expression first and
    // then the inner `localStorage`.
    expect(found).toEqual(reported.map((text) => `${finding}: ${text}`));
  });
});
