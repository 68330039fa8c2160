/*
 * Defines five sample cards for the playground: a terminal command, a code file, a pull request, a
 * config file and a diff. In each definition, `face` turns the card's data into an icon, a title,
 * actions and a body, while the other fields supply data to try it with: text props, mock data for
 * fields without such a prop, and named variants. The actions are only names with their button
 * labels, so nothing here runs a command or writes a file.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Braces, FileCode, GitCompareArrows, GitPullRequest, Terminal } from 'lucide-react';
import { text } from '../registry/define-entry.ts';
import { asJson, packageManifest } from '../samples/json.ts';
import { defineCard, type Texts } from './define-card.tsx';
import { type BadgeColor, BRAND, CodeBox, FaintBox, Frame, MetaRows, StatusBadge, TINTS } from './kit.tsx';

/**
 * The counts are given as data and are not worked out from any lines, so a sample has to state
 * numbers that fit its content.
 */
interface Counts {
  additions: number;
  deletions: number;
}

/**
 * Looked up by the exact text of the status, capital letter included. A status without an entry
 * gets the `info` colour where the badge is drawn.
 */
const CHECK_COLORS: Record<string, BadgeColor> = { Passing: 'success', Failing: 'destructive' };
const BRANCH = 'rounded-[4px] px-1.5 py-0.5 font-mono text-[11px]';
/**
 * Each key is both the marker printed before a line and the `type` of a diff line. A new kind of
 * line therefore needs an entry here first, or the type check fails.
 */
const DIFF_ROWS = {
  '+': 'bg-success/5 text-success-text',
  '-': 'bg-destructive/5 text-destructive-text',
  ' ': 'text-muted-foreground',
};

const FORMAT_DATE = `export function formatDate(date: Date, locale = 'en-US'): string {
  return new Intl.DateTimeFormat(locale, {
    year: 'numeric',
    month: 'long',
    day: 'numeric',
  }).format(date);
}`;

/**
 * Sample text that is only displayed. Its line breaks and indentation are part of the string, so
 * indenting it to match the code around it would change the card.
 */
const CLEAN_DATA = `import pandas as pd

def clean(path):
    rows = pd.read_csv(path)
    rows = rows.drop_duplicates().dropna(subset=["id"])
    rows.to_csv(path, index=False)`;

/**
 * Kept as an object so that the compiler checks its syntax. `asJson` makes the text that the card
 * shows.
 */
const COMPILER_CONFIG = asJson({
  compilerOptions: {
    target: 'ES2024',
    module: 'ESNext',
    moduleResolution: 'bundler',
    strict: true,
    jsx: 'react-jsx',
    outDir: 'dist',
    rootDir: 'src',
  },
  include: ['src/**/*'],
  exclude: ['node_modules', 'dist'],
});

export const commandCard = defineCard<{ command: string; description?: string }>({
  id: 'command',
  name: 'Terminal Command',
  description: 'Terminal command card with Run action',
  // The optional description becomes the tag, so the Git sample, which has none of its own, shows
  // how the card copes with that. The prompt sign is a span of its own that cannot be selected, so
  // selecting the line by hand gives only the command. Ligatures are off to keep `&&` and `--` as
  // they are typed.
  face: ({ command, description }) => ({
    icon: Terminal,
    title: 'Terminal Command',
    tag: description,
    actions: { Copy: 'Copy', 'Run in Background': 'Run bg', Run: 'Run' },
    body: (
      <FaintBox className="font-mono wrap-anywhere [font-variant-ligatures:none]">
        <span className="text-muted-foreground select-none">$ </span>
        {command}
      </FaintBox>
    ),
  }),
  props: {
    command: text('npm install @example/charts', 'Shell command', 'npm install ...'),
    description: text('', 'Description'),
  },
  variants: [
    { name: 'npm install', description: 'Package install', props: { description: 'Install dependencies' } },
    {
      name: 'Git',
      description: 'Git workflow',
      props: { command: 'git switch -c feat/cards && git add -A && git commit -m "Add action cards"' },
    },
    {
      name: 'Docker',
      description: 'Docker deploy',
      props: { command: 'docker compose -f compose.production.yml up --build -d', description: 'Deploy production' },
    },
  ],
});

export const codeFileCard = defineCard<Texts<'filename' | 'language' | 'code'>>({
  id: 'code',
  name: 'Code File',
  description: 'Code file card with Create File action',
  face: ({ filename, language, code }) => ({
    icon: FileCode,
    title: filename,
    tag: language,
    brandColor: 'var(--success)',
    actions: { Copy: 'Copy', 'Create File': 'Create' },
    body: <CodeBox>{code}</CodeBox>,
  }),
  props: {
    filename: text('format-date.ts', 'Filename', 'utils.ts'),
    language: text('TypeScript', 'Language', 'TypeScript'),
  },
  // Supplies `code`, the one field without a text prop. Both variants bring a longer sample of
  // their own.
  mockData: () => ({ code: "export const greeting = 'hello';" }),
  variants: [
    {
      name: 'TypeScript',
      description: 'Utility function',
      props: { filename: 'src/utils/format-date.ts', code: FORMAT_DATE },
    },
    {
      name: 'Python',
      description: 'Data processing',
      props: { filename: 'scripts/clean_data.py', language: 'Python', code: CLEAN_DATA },
    },
  ],
});

/**
 * `number` is a text, such as `142`, and not a number. The `#` is added only when the card is
 * drawn, so the data must not contain it.
 */
export const pullRequestCard = defineCard<
  Texts<'number' | 'title' | 'branch' | 'baseBranch' | 'checks'> & Counts & { reviewers: string[] }
>({
  id: 'pr',
  name: 'Pull Request',
  description: 'PR card with diff stats and GitHub branding',
  // The signs are added here, so both counts are given without one: 847 and 23 appear as +847 and
  // -23. Reviewers are joined with commas, and an empty list gives an empty text.
  face: ({ number, title, branch, baseBranch, additions, deletions, checks, reviewers }) => ({
    icon: GitPullRequest,
    title,
    tag: `#${number}`,
    brandColor: BRAND.github,
    actions: { Copy: 'Copy', 'View on GitHub': 'View', 'Create PR': 'Create PR' },
    body: (
      <>
        <p className="flex items-center gap-2">
          <span className={cn(BRANCH, TINTS.accent)}>{branch}</span>
          <span className="text-muted-foreground">into</span>
          <span className={cn(BRANCH, 'bg-foreground/5')}>{baseBranch}</span>
        </p>
        <p className="flex items-center gap-2">
          <span className="font-mono text-success-text">+{additions}</span>
          <span className="font-mono text-destructive-text">-{deletions}</span>
          <span className="text-muted-foreground">·</span>
          <StatusBadge label={checks} color={CHECK_COLORS[checks] ?? 'info'} />
        </p>
        <MetaRows rows={{ Reviewers: reviewers.join(', ') }} />
      </>
    ),
  }),
  props: { number: text('142', 'PR number', '142'), title: text('Add action card components', 'PR title', 'Title') },
  // Covers the six fields that have no text prop. `Pending` has no entry in `CHECK_COLORS`, so
  // this data also shows the fallback colour. Neither variant names a `baseBranch`, so `main` is
  // the only one given.
  mockData: () => ({
    branch: 'feat/x',
    baseBranch: 'main',
    additions: 10,
    deletions: 5,
    reviewers: [],
    checks: 'Pending',
  }),
  variants: [
    {
      name: 'Default',
      description: 'Feature PR',
      props: {
        branch: 'feat/action-cards',
        additions: 847,
        deletions: 23,
        reviewers: ['mika-o', 'ren-h'],
        checks: 'Passing',
      },
    },
    {
      name: 'Failing Checks',
      description: 'PR with failing CI',
      props: {
        number: '139',
        title: 'Fix payment webhook handling',
        branch: 'fix/webhook-eur',
        additions: 34,
        deletions: 12,
        reviewers: ['ren-h'],
        checks: 'Failing',
      },
    },
  ],
});

export const configCard = defineCard<Texts<'title' | 'content'>>({
  id: 'json',
  name: 'JSON / Config',
  description: 'Collapsible JSON/YAML config viewer',
  // The content is not parsed here, so text that is not valid JSON is drawn just the same.
  face: ({ title, content }) => ({
    icon: Braces,
    title,
    actions: { Copy: 'Copy', Validate: 'Validate', 'Apply Config': 'Apply' },
    body: <CodeBox>{content}</CodeBox>,
  }),
  props: { title: text('tsconfig.json', 'Title', 'config.json') },
  mockData: () => ({ content: '{ "key": "value" }' }),
  variants: [
    { name: 'Compiler config', description: 'A compiler configuration', props: { content: COMPILER_CONFIG } },
    {
      name: 'Package manifest',
      description: 'A package manifest',
      props: { title: 'package.json', content: packageManifest },
    },
  ],
});

/**
 * Despite the name, each entry of `hunks` is a single line with its marker, not a block of lines.
 */
export const diffCard = defineCard<{ title: string; hunks: { type: keyof typeof DIFF_ROWS; line: string }[] } & Counts>(
  {
    id: 'diff',
    name: 'Diff / Comparison',
    description: 'Unified diff view with +/- highlighting',
    // The index serves as the key because lines have no id and the same line may occur twice. The
    // marker sits in a span of its own, so `line` must not repeat it. White space is preserved,
    // which keeps the indentation of the code.
    face: ({ title, additions, deletions, hunks }) => ({
      icon: GitCompareArrows,
      title,
      tag: `+${additions} -${deletions}`,
      actions: { 'Copy Diff': 'Copy diff', 'View Full': 'View full', 'Apply Changes': 'Apply' },
      body: (
        <Frame className="font-mono text-[12px] whitespace-pre-wrap [font-variant-ligatures:none]">
          {hunks.map(({ type, line }, index) => (
            <div key={index} className={cn('flex gap-2 px-3 py-0.5', DIFF_ROWS[type])}>
              <span className="opacity-50 select-none">{type}</span>
              {line}
            </div>
          ))}
        </Frame>
      ),
    }),
    props: { title: text('src/config.ts', 'Diff title', 'Changes') },
    // One removed and one added line, as the counts say. The variant keeps to this as well: of its
    // eight lines, four are added, two are removed and two are context, which gives the tag `+4
    // -2`.
    mockData: () => ({
      additions: 1,
      deletions: 1,
      hunks: [
        { type: '-', line: 'old' },
        { type: '+', line: 'new' },
      ],
    }),
    variants: [
      {
        name: 'Code Change',
        description: 'Typical code diff',
        props: {
          additions: 4,
          deletions: 2,
          hunks: [
            { type: ' ', line: 'export const config = {' },
            { type: '-', line: "  server: 'http://localhost:3000'," },
            { type: '-', line: '  timeout: 5000,' },
            { type: '+', line: "  server: process.env.SERVER ?? 'http://localhost:3000'," },
            { type: '+', line: '  timeout: Number(process.env.TIMEOUT ?? 5000),' },
            { type: '+', line: '  retries: 3,' },
            { type: '+', line: '  retryDelay: 1000,' },
            { type: ' ', line: '};' },
          ],
        },
      },
    ],
  },
);
