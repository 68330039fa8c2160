// Renders HTML templates. Supports variables, unescaped variables, sections, inverted sections and comments. Never
// throws: an unknown variable gives an empty text, and an incomplete tag is kept as text.

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export function renderMustache(template: string, data: Record<string, unknown>): string {
  return renderWithStack(template, [data]);
}

/** `stack` contains the data of the nested sections, the innermost one last. */
function renderWithStack(template: string, stack: unknown[]): string {
  let output = '';
  let position = 0;
  for (let start = template.indexOf('{{'); start >= 0; start = template.indexOf('{{', position)) {
    output += template.slice(position, start);
    const isRaw = template.startsWith('{{{', start);
    const [opening, closing] = isRaw ? ['{{{', '}}}'] : ['{{', '}}'];
    position = start + opening.length;
    const end = template.indexOf(closing, position);
    if (end < 0) {
      output += opening;
      continue;
    }
    const tag = template.slice(position, end).trim();
    position = end + closing.length;

    if (isRaw) {
      output += toText(resolve(tag, stack));
    } else if (/^[#^]/.test(tag)) {
      const name = tag.slice(1).trim();
      const sectionEnd = findMatchingEnd(template, position, name);
      if (sectionEnd < 0) continue;
      output += renderSection(template.slice(position, sectionEnd), resolve(name, stack), tag[0] === '^', stack);
      position = sectionEnd + `{{/${name}}}`.length;
    } else if (!/^[/!]/.test(tag)) {
      output += escapeHtml(toText(resolve(tag, stack)));
    }
  }
  return output + template.slice(position);
}

function renderSection(inner: string, value: unknown, isInverted: boolean, stack: unknown[]): string {
  if (isTruthy(value) === isInverted) return '';
  if (isInverted || typeof value !== 'object') return renderWithStack(inner, stack);
  const contexts: unknown[] = Array.isArray(value) ? value : [value];
  return contexts.map((context) => renderWithStack(inner, [...stack, context])).join('');
}

/** Returns the position of the section's closing tag, or -1 if there is none. */
function findMatchingEnd(template: string, start: number, name: string): number {
  const [opening, closing] = [`{{#${name}}}`, `{{/${name}}}`];
  let position = start;
  for (let depth = 1; ;) {
    const end = template.indexOf(closing, position);
    if (end < 0) return -1;
    depth += template.slice(position, end).split(opening).length - 1;
    if (--depth === 0) return end;
    position = end + closing.length;
  }
}

/** Returns the value from the innermost section whose data contains this name. Null counts as a value. */
function resolve(name: string, stack: unknown[]): unknown {
  if (name === '.') return stack.at(-1);
  const parts = name.split('.');
  return stack.map((context) => parts.reduce(ownMember, context)).findLast((value) => value !== undefined);
}

function ownMember(value: unknown, name: string): unknown {
  return typeof value === 'object' && value ? Object.getOwnPropertyDescriptor(value, name)?.value : undefined;
}

function isTruthy(value: unknown): boolean {
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}

function toText(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (Array.isArray(value)) return value.map(toText).join(',');
  return typeof value === 'string' ? value : JSON.stringify(value);
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
}
