/*
 * Draws a JSON value as a tree that can be folded, or as highlighted text when a tree does not
 * suit it. `JsonTree` passes the data through `deepParseJsonStrings` first, and every later
 * decision uses that result. Primitives and values with an overlong list become text, and for the
 * rest `levelsThatFit` decides how deep the tree opens.
 */
import { JsonView } from '@uiw/react-json-view';
import { githubLightTheme } from '@uiw/react-json-view/githubLight';
import { vscodeTheme } from '@uiw/react-json-view/vscode';
import { Check, Copy } from 'lucide-react';
import { useMemo } from 'react';
import { deepParseJsonStrings, stringifyJson } from '../lib/json.ts';
import { useIsDark } from '../lib/use-is-dark.ts';
import { CodeText } from './code-viewer.tsx';

/** The tree opens as many levels as fit into this many rows. */
const MAX_OPEN_ROWS = 300;
/** An opened list draws all its items at once. So a value that contains a longer list is shown as text. */
const MAX_LIST_LENGTH = 2000;

/**
 * Spread after the theme's colours, so these values win over both the light and the dark theme.
 */
const LOOK = {
  fontFamily: 'var(--font-mono)',
  fontSize: 13,
  lineHeight: 1.6,
  '--w-rjv-background-color': 'transparent',
  '--w-rjv-line-color': 'var(--border)',
};

export function JsonTree({ data, depth = Infinity }: { data: unknown; depth?: number }) {
  const value = useMemo(() => deepParseJsonStrings(data), [data]);
  const openLevels = useMemo(() => levelsThatFit(value, depth), [value, depth]);
  // Stays undefined when the tree can be drawn, which spares the work of writing out the whole
  // value.
  const text = useMemo(() => (hasParts(value) && !hasLongList(value) ? undefined : stringifyJson(value, 2)), [value]);
  const colors = useIsDark() ? vscodeTheme : githubLightTheme;
  // The second test also tells the compiler that `value` is an object from here on.
  if (text !== undefined || !hasParts(value)) return <CodeText code={text ?? ''} language="json" />;

  return (
    <JsonView
      value={value}
      collapsed={openLevels}
      style={{ ...colors, ...LOOK }}
      displayDataTypes={false}
      highlightUpdates={false}
      shortenTextAfterLength={100}
      beforeCopy={(_text, _key, part) => stringifyJson(part, 2)}
    >
      <JsonView.Bigint
        render={(_, { type, value: digits }) =>
          type === 'value' && <span className="text-(--w-rjv-type-int-color)">{String(digits)}</span>
        }
      />
      <JsonView.Copied
        render={(props) => {
          const isCopied = 'data-copied' in props && props['data-copied'] === true;
          const Mark = isCopied ? Check : Copy;
          return (
            <Mark
              className={`ml-1.5 inline size-[10px] cursor-pointer ${isCopied ? 'text-success' : 'text-muted-foreground'}`}
              onClick={props.onClick}
            />
          );
        }}
      />
    </JsonView>
  );
}

/**
 * Walks the value level by level and counts the rows that each level adds. For {a: [1, 2], b: 3}
 * the levels add 2, 2 and 0 rows, so the result is 3. The level that passes the row limit is not
 * counted: a list of 400 items gives 0.
 */
function levelsThatFit(value: unknown, limit: number): number {
  let level = [value];
  let rows = 0;
  let depth = 0;
  for (; depth < limit && level.length > 0; depth++) {
    level = level.filter(hasParts).flatMap((part): unknown[] => Object.values(part));
    rows += level.length;
    if (rows > MAX_OPEN_ROWS) break;
  }
  return depth;
}

/**
 * Counts the properties of objects as well as list items, at any depth. Exactly 2000 parts still
 * pass.
 */
function hasLongList(value: unknown): boolean {
  const parts = hasParts(value) ? Object.values(value) : [];
  return parts.length > MAX_LIST_LENGTH || parts.some(hasLongList);
}

function hasParts(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
