/*
 * Holds the layout, the form controls and the failure message that the pages of agents and teams
 * have in common. `PageBody` contains the sections, and a section contains cards or rows, into
 * which the labelled controls go. `Choice` builds on `Field`, and `CheckRow` on `Checkbox`. The
 * controls take their value from the caller and report a change through its handler.
 */
import type { PermissionMode } from '@zorva-agent/core';
import { explainFailure } from '@zorva-agent/core/utils';
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Power, PowerOff } from 'lucide-react';
import { useId, type ComponentProps, type ReactNode } from 'react';
import { notify } from '@/components/ui/confirm.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '@/components/ui/select.tsx';
import { styled } from '@/components/ui/styled.tsx';

// The parts that the pages of agents and teams use.

export const DEFAULT_ICON = '🤖';

/** The permission modes, for the `options` of a `Choice`. */
export const PERMISSION_MODES = {
  safe: modeText('safe'),
  ask: modeText('ask'),
  'allow-all': modeText('allow-all'),
};

/**
 * Being a function declaration, it is hoisted, so `PERMISSION_MODES` above can call it while the
 * module is loading. An arrow function in a `const` would fail there.
 */
function modeText(mode: PermissionMode): string {
  const { displayName, summary } = PERMISSION_MODE_CONFIG[mode];
  return `${displayName}（${summary}）`;
}

export const Card = styled('div', 'agent-card', 'min-w-0 rounded-xl p-4 shadow-minimal');
/**
 * A `ul`, so its direct children should be `li` elements, as `CheckRow` renders them.
 */
export const Rows = styled('ul', 'agent-rows', 'divide-y divide-border overflow-hidden rounded-xl shadow-minimal');
export const Note = styled('p', 'agent-note', 'text-xs leading-relaxed wrap-anywhere text-muted-foreground');
export const Slug = styled('span', 'agent-slug', 'truncate font-mono text-xs text-muted-foreground');

/** The part of a page that scrolls under the header. */
export function PageBody({ children }: { children: ReactNode }) {
  return (
    <div className="@container min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges]">
      <div className="relative mx-auto flex max-w-3xl flex-col gap-7 px-4 pt-2 pb-10">{children}</div>
    </div>
  );
}

export function Section({ title, note, children }: { title: string; note?: string; children: ReactNode }) {
  // Ties the heading to the section as its accessible name. The generated id keeps several
  // sections on a page apart.
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex min-w-0 flex-col gap-2.5">
      <div className="flex flex-col gap-0.5 px-1">
        <h2 id={id} className="text-sm font-semibold">
          {title}
        </h2>
        {note && <Note>{note}</Note>}
      </div>
      {children}
    </section>
  );
}

/** Shows a label above a single control. A click on the label moves the focus to the control. */
export function Field({ label, className, children }: { label: string; className?: string; children: ReactNode }) {
  // The control sits inside the `label`, so no id has to link them. With several controls inside,
  // the label would belong to the first one.
  return (
    <label className={cn('flex min-w-0 flex-col gap-1.5', className)}>
      <span className="text-xs font-medium text-muted-foreground">{label}</span>
      {children}
    </label>
  );
}

interface ChoiceProps<Value extends string> {
  label: string;
  value: Value;
  /** The text for each value. */
  options: Record<Value, string>;
  onChange: (value: Value) => void;
}

/**
 * `Value` ties the three props together: `options` needs a text for every possible value, and
 * `onChange` reports one of them. The items appear in the order of the keys in `options`.
 */
export function Choice<Value extends string>({ label, value, options, onChange }: ChoiceProps<Value>) {
  return (
    <Field label={label}>
      <Select value={value} onValueChange={onChange}>
        <SelectTrigger aria-label={label}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries<string>(options).map(([option, text]) => (
            <SelectItem key={option} value={option}>
              {text}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  );
}

/**
 * `className` is taken out of the props to be merged. Left among them, it would replace the
 * classes given here.
 */
export function Checkbox({ className, ...props }: ComponentProps<'input'>) {
  return <input type="checkbox" className={cn('focus-ring size-3.5 shrink-0 accent-accent', className)} {...props} />;
}

/** A row of `Rows` with a checkbox. A click anywhere on the row changes the checkbox. */
export function CheckRow({ children, ...props }: ComponentProps<'input'>) {
  // The props go to the input and not to the row, so `checked` and `onChange` work as on a plain
  // checkbox.
  return (
    <li>
      <label className="flex items-center gap-3 px-4 py-2.5 text-sm transition-colors select-none hover:bg-foreground/3 has-checked:bg-accent/5">
        <Checkbox {...props} />
        {children}
      </label>
    </li>
  );
}

/**
 * The remaining props come last, so a `className` among them would replace the size and the colour
 * instead of adding to them.
 */
export function PowerMark({ isActive, ...props }: { isActive: boolean } & ComponentProps<typeof Power>) {
  const Icon = isActive ? Power : PowerOff;
  return <Icon className={cn('size-3.5 shrink-0', isActive ? 'text-success' : 'text-muted-foreground')} {...props} />;
}

/**
 * Logs the original error for diagnosis and shows the user an explanation instead. It does not
 * wait for the message to be closed.
 */
export function notifyOfFailure(error: unknown, fallback: string): void {
  console.error(fallback, error);
  void notify(explainFailure(error, fallback));
}
