/*
 * Defines the playground entries for seven fullscreen overlays, from documents and code to diffs,
 * terminal output, JSON and a table. An entry couples a component with editable props, usually a
 * mockData function for values that have no control, and named variants with props of their own.
 * The document and table components go through openedBy with a label, while the other five go
 * through embedded. Samples come in as raw text or as objects, and two helpers work out the props
 * that need calculation: linesOf for file reads and refusalOf for refused commands. The array is
 * built once, when the module loads.
 */
import { DocumentFormattedMarkdownOverlay } from '@zorva-agent/ui/chat/document-overlay.tsx';
import { MultiDiffPreviewOverlay } from '@zorva-agent/ui/overlay/multi-diff-overlay.tsx';
import {
  CodePreviewOverlay,
  GenericOverlay,
  JSONPreviewOverlay,
  TerminalPreviewOverlay,
} from '@zorva-agent/ui/overlay/tool-overlays.tsx';
import { embedded, openedBy, PermissionsOverlay } from '../demos/overlays.tsx';
import { authChanges, buttonChange, newFile } from '../samples/file-changes.ts';
import { asJson, searchResults, userProfile } from '../samples/json.ts';
import authPlan from '../samples/texts/auth-plan.md?raw';
import authReport from '../samples/texts/auth-report.md?raw';
import failedDeploy from '../samples/texts/failed-deploy.txt?raw';
import fetchedPage from '../samples/texts/fetched-page.md?raw';
import pipelineCode from '../samples/texts/pipeline.py.txt?raw';
import searchOutput from '../samples/texts/search-output.txt?raw';
import testOutput from '../samples/texts/test-output.txt?raw';
import threeLanguages from '../samples/texts/three-languages.md?raw';
import tokensCode from '../samples/texts/tokens.ts.txt?raw';
import { mockPlatformActions } from '../wrappers.tsx';
import { defineEntry, select, text, toggle } from './define-entry.ts';

/**
 * Spread at the start of each entry below, so a field written later in an entry would win over it.
 * The "as const" keeps the literal types, where plain strings would widen to string. getCategories
 * compares the category by exact equality with the names in CATEGORIES, so an entry with a
 * different spelling would be found by id but appear in no group.
 */
const FULLSCREEN = { category: 'Fullscreen', layout: 'top' } as const;

/**
 * Paths relative to src/auth, without the .ts ending, because the Glob variant adds both. For
 * example, "tests/handler.test" becomes "src/auth/tests/handler.test.ts". The ten names give ten
 * lines of output.
 */
const AUTH_FILES = [
  'index',
  'oauth',
  'tokens',
  'sessions',
  'cipher',
  'tests/handler.test',
  'tests/tokens.test',
  'tests/rate-limiter.test',
  'audit',
  'types',
];
/**
 * Plain text whose columns are aligned with spaces, so it reads properly only where spaces and
 * line breaks are kept. The total agrees with the files above it: 1.2 + 384 + 27 is 412.2, shown
 * as 412 KB. Change the total together with the sizes.
 */
const BUILD_SUMMARY =
  'The build succeeded.\n\nOutput:\n  dist/index.html   1.2 KB\n  dist/main.js      384 KB\n  dist/main.css     27 KB\n\nTotal: 412 KB (118 KB compressed)';

/** Returns some lines of `code` as the result of the tool "Read", which also contains the line numbers. */
function linesOf(code: string, startLine = 1, lastLine?: number) {
  // The trailing line break has to go before the split, or it would add an empty last line and
  // raise totalLines by one. Empty code still gives one line, since splitting an empty string
  // returns an array with one empty string.
  const all = code.trimEnd().split('\n');
  const read = all.slice(startLine - 1, lastLine);
  // numLines is counted from the lines really read, not from the requested range, so it stays
  // right when lastLine lies past the end. totalLines covers the whole file, which lets a partial
  // read be told from a full one.
  return { content: read.join('\n'), startLine, numLines: read.length, totalLines: all.length };
}

/**
 * Builds the message for a command that matched an allowlist pattern only up to a certain
 * character. matchedLength is both the number of matched characters and the zero-based position of
 * the first one that failed: with 9, the python3 command below matches "python3 -" and fails at
 * "c". It must be smaller than the command's length, or the failed character would read
 * "undefined". The lines of the template start at the left edge because any indentation would
 * become part of the message.
 */
function refusalOf(command: string, matchedLength: number, pattern: string): string {
  return `Bash command \`${command}\` is not in the read-only allowlist.

Matched: \`${command.slice(0, matchedLength)}\` (${matchedLength} chars)
Failed at: \`${command[matchedLength]}\` (position ${matchedLength})

Pattern: ${pattern}`;
}

/**
 * The order here is the order within the category, since the registry spreads this array and
 * getCategories filters without sorting. Each id must be unique across all the registry's arrays,
 * because getComponentById returns the first match and a later duplicate could not be reached.
 */
export const fullscreenOverlayComponents = [
  defineEntry({
    ...FULLSCREEN,
    id: 'document-overlay',
    name: 'DocumentFormattedMarkdownOverlay',
    description: 'Fullscreen document view for reading AI responses and plans',
    component: openedBy('Open Document Overlay', DocumentFormattedMarkdownOverlay),
    props: {
      variant: select('response', 'Style variant: response (default) or plan (shows header)', {
        response: 'Response',
        plan: 'Plan',
      }),
    },
    // The report is the content for variants that bring none, such as the default response; the
    // plan, short and code-heavy variants carry their own. The platform actions are spread last,
    // so a content key among them would replace the report.
    mockData: () => ({ content: authReport, ...mockPlatformActions }),
    variants: [
      { name: 'Response (Default)', description: 'Standard response view with commenting support', props: {} },
      {
        name: 'Plan Variant',
        description: 'Plan view with green header badge',
        props: { content: authPlan, variant: 'plan' },
      },
      {
        name: 'Short Content',
        description: 'Minimal content to test layout',
        props: { content: '# A short answer\n\nThis response is short, to test the layout.\n\nAll done.' },
      },
      { name: 'Code Heavy', description: 'Content with lots of code blocks', props: { content: threeLanguages } },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'code-preview-overlay',
    name: 'CodePreviewOverlay',
    description: 'Syntax-highlighted code file preview (Read/Write tools)',
    component: embedded(CodePreviewOverlay),
    props: { mode: select('read', 'Display mode: read or write', { read: 'Read', write: 'Write' }) },
    // The write variant sets nothing but the mode, so its code and path have to come from here.
    // The path belongs to tokensCode, which is why variants showing other content, such as the
    // Python file and the failed read, also give their own filePath. Without it they would appear
    // under the wrong file name.
    mockData: () => ({ content: tokensCode, filePath: '/src/auth/tokens.ts' }),
    variants: [
      { name: 'TypeScript File (Read)', description: 'Reading a TypeScript source file', props: linesOf(tokensCode) },
      {
        name: 'Python File (Read)',
        description: 'Reading a Python ML pipeline',
        props: { ...linesOf(pipelineCode), filePath: '/src/ml/pipeline.py' },
      },
      {
        name: 'Partial Read (Lines 15-45)',
        description: 'Reading a subset of lines from a large file',
        props: linesOf(tokensCode, 15, 45),
      },
      { name: 'Write Mode', description: 'Showing a file being written', props: { mode: 'write' } },
      {
        name: 'Read Failed',
        description: 'Error state when file read fails',
        props: {
          content: '',
          filePath: './src/main/sessions.ts',
          error: refusalOf(
            `python3 -c "import re; print(re.findall('.*TimeoutError.*', open('lib/client.js').read())[:5])"`,
            9,
            'Python 3 version',
          ),
        },
      },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'multi-diff-overlay',
    name: 'MultiDiffPreviewOverlay',
    description: 'Multi-file diff preview with sidebar navigation (Edit/Write tools)',
    component: embedded(MultiDiffPreviewOverlay),
    props: { consolidated: toggle(false, 'Group changes by file path') },
    // Every call returns a new object around the same authChanges array, so a receiver must not
    // modify that array in place. The focused variant passes only the id of newFile and no
    // changes, so it depends on authChanges containing that change.
    mockData: () => ({ changes: authChanges }),
    variants: [
      { name: 'Multiple Files (Ungrouped)', description: 'Several file changes shown individually', props: {} },
      {
        name: 'Multiple Files (Consolidated)',
        description: 'Changes grouped by file path',
        props: { consolidated: true },
      },
      { name: 'Single Edit', description: 'Single file change (no sidebar)', props: { changes: [buttonChange] } },
      {
        name: 'Focused Change',
        description: 'Opens with a specific change focused',
        props: { focusedChangeId: newFile.id },
      },
      { name: 'New File (Write)', description: 'A newly written file (no original)', props: { changes: [newFile] } },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'terminal-preview-overlay',
    name: 'TerminalPreviewOverlay',
    description: 'Terminal output preview (Bash/Grep/Glob tools)',
    component: embedded(TerminalPreviewOverlay),
    props: { toolType: select('bash', 'Tool type for display styling', { bash: 'Bash', grep: 'Grep', glob: 'Glob' }) },
    // A successful command is the base. The grep and glob variants replace the command, output and
    // description but leave out exitCode, so they count on the 0 given here, while both failing
    // variants must set 1 themselves. The blocked command has empty output because it never ran;
    // its text is in error, where refusalOf reports "rm" as the 2 matched characters and the space
    // after it as the failure.
    mockData: () => ({ command: 'npm test', output: testOutput, exitCode: 0, description: 'Running tests' }),
    variants: [
      {
        name: 'Bash: Test Suite',
        description: 'npm test output with passing tests',
        props: { description: 'Running the test suite' },
      },
      {
        name: 'Bash: Error',
        description: 'Failed deployment command',
        props: { command: 'npm run deploy', output: failedDeploy, exitCode: 1, description: 'Deploy to production' },
      },
      {
        name: 'Grep: Search Results',
        description: 'Searching for class/function definitions',
        props: {
          toolType: 'grep',
          command: 'grep "export class" src/auth/',
          output: searchOutput,
          description: 'Search for "export class" in src/auth/',
        },
      },
      {
        name: 'Glob: File Listing',
        description: 'Finding files matching a pattern',
        props: {
          toolType: 'glob',
          command: 'glob "src/auth/**/*.ts"',
          output: AUTH_FILES.map((name) => `src/auth/${name}.ts`).join('\n'),
          description: 'Find files matching "src/auth/**/*.ts"',
        },
      },
      {
        name: 'Command Failed (Error Banner)',
        description: 'Command blocked by permission system',
        props: {
          command: 'rm -rf /tmp/build-cache',
          output: '',
          exitCode: 1,
          description: 'Clean build cache',
          error: `${refusalOf('rm -rf /tmp/build-cache', 2, 'Remove files')}\n\nSwitch to Ask or Allow All mode (SHIFT+TAB) to run it.`,
        },
      },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'json-preview-overlay',
    name: 'JSONPreviewOverlay',
    description: 'Interactive JSON tree viewer with expand/collapse',
    component: embedded(JSONPreviewOverlay),
    props: { title: text('JSON Result', 'Title shown in header', 'e.g., API Response') },
    // The data prop takes a value that is already parsed, not JSON text. The parse error variant
    // therefore passes an empty object next to its error message, which also keeps the user
    // profile from being shown with that error.
    mockData: () => ({ data: userProfile }),
    variants: [
      { name: 'Complex Object', description: 'Deeply nested user/org data', props: { title: 'User Profile' } },
      {
        name: 'API Response',
        description: 'Typical paginated API response',
        props: { title: 'Search Results', data: searchResults },
      },
      {
        name: 'Simple Array',
        description: 'Array of simple objects',
        props: {
          title: 'Items List',
          data: [
            { id: 1, name: 'Alpha', status: 'active' },
            { id: 2, name: 'Beta', status: 'pending' },
            { id: 3, name: 'Gamma', status: 'inactive' },
          ],
        },
      },
      {
        name: 'Minimal',
        description: 'Small JSON payload',
        props: { title: 'Status', data: { success: true, message: 'Operation completed', count: 42 } },
      },
      {
        name: 'Parse Error',
        description: 'Error state when JSON parsing fails',
        props: {
          title: 'API Response',
          data: {},
          error:
            "Unexpected token '<' at position 0. The server returned HTML instead of JSON.\n\nResponse starts with: <html><head><title>502 Bad Gateway</title>...",
        },
      },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'generic-overlay',
    name: 'GenericOverlay',
    description: 'Fallback overlay for unknown tool content with auto-language detection',
    component: embedded(GenericOverlay),
    props: { title: text('Activity', 'Header title', 'e.g., WebFetch Result') },
    // Unlike the JSON entry, this one takes its content as text, so the health check object goes
    // through asJson first. No language is passed in any variant, which leaves the overlay only
    // the content itself to judge by.
    mockData: () => ({ content: fetchedPage }),
    variants: [
      { name: 'Markdown Content', description: 'Web-fetched documentation', props: { title: 'WebFetch Result' } },
      {
        name: 'Plain Text',
        description: 'Simple text output',
        props: { title: 'Build Output', content: BUILD_SUMMARY },
      },
      {
        name: 'JSON-like Content',
        description: 'Content that looks like JSON',
        props: { title: 'Health Check', content: asJson({ status: 'ok', version: '2.1.0', uptime: '14d 3h 22m' }) },
      },
    ],
  }),
  defineEntry({
    ...FULLSCREEN,
    id: 'data-table-overlay',
    name: 'DataTableOverlay',
    description: 'Fullscreen data table view with scrollable content',
    component: openedBy('Open Data Table', PermissionsOverlay),
    props: {
      title: text('Permissions', 'Table title in header', 'e.g., Permissions'),
      subtitle: text('8 tools', 'Optional subtitle (e.g., row count)', 'e.g., 8 tools'),
    },
    variants: [
      {
        name: 'Tool Permissions',
        description: 'Table showing tool permission levels',
        props: { title: 'Tool Permissions', subtitle: '8 tools configured' },
      },
      { name: 'No Subtitle', description: 'Table without subtitle', props: { title: 'Configuration', subtitle: '' } },
    ],
  }),
];
