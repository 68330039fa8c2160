/*
 * Provides the creation form, the list row and the empty state for the dashboard tabs. The
 * components hold no state and reach nothing outside their props: texts and icons come in, and
 * clicks go out through callbacks. The parent therefore decides when a form is visible and what
 * opening, deleting or submitting does.
 */
import { Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { onFirstClick } from '@/lib/first-click.ts';
import { Card } from './parts.tsx';

// The parts that the agents tab and the teams tab of the dashboard share.

export interface TabProps {
  isFormShown: boolean;
  /**
   * Asks the parent to show or hide the form. The tab sees the result as a new `isFormShown`.
   */
  onFormShownChange: (isShown: boolean) => void;
}

interface CreationFormProps {
  submitLabel: string;
  /**
   * Disables the submit button, which also stops the Enter key from submitting the form.
   */
  isDisabled?: boolean;
  onSubmit: () => void;
  onCancel: () => void;
  children: ReactNode;
}

/**
 * The inputs come in as `children` and keep their values with the caller, so `onSubmit` carries no
 * data.
 */
export function CreationForm({ submitLabel, isDisabled, onSubmit, onCancel, children }: CreationFormProps) {
  return (
    <Card>
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // Both a click on the submit button and Enter in a text input arrive here.
          onSubmit();
        }}
      >
        {children}
        <div className="flex gap-2">
          <Button type="submit" size="sm" disabled={isDisabled} onClick={onFirstClick()}>
            {submitLabel}
          </Button>
          <Button type="button" size="sm" variant="ghost" onClick={onCancel}>
            キャンセル
          </Button>
        </div>
      </form>
    </Card>
  );
}

interface DashboardRowProps {
  icon: ReactNode;
  name: string;
  /**
   * Stands right after the name, such as the power mark of an agent.
   */
  mark?: ReactNode;
  /** Shown under the name. Empty lines are left out. */
  lines: (string | undefined)[];
  onOpen: () => void;
  onDelete: () => void;
}

/**
 * Renders an `li`, so it belongs in a list such as `Rows`. The delete button lies over the row as
 * a sibling of the large button, not inside it: buttons must not be nested, and a click on delete
 * therefore does not also call `onOpen`. It is transparent until the row is hovered, but the
 * keyboard can still reach it, and focus makes it visible.
 */
export function DashboardRow({ icon, name, mark, lines, onOpen, onDelete }: DashboardRowProps) {
  return (
    <li className="group relative transition-colors hover:bg-foreground/3">
      <button
        type="button"
        className="focus-ring flex w-full items-center gap-3 rounded-xl py-3 pr-12 pl-4 text-left ring-inset"
        onClick={onOpen}
      >
        <span
          aria-hidden
          className="grid size-9 shrink-0 place-items-center overflow-hidden rounded-lg bg-foreground/5 text-lg"
        >
          {icon}
        </span>
        <span className="flex min-w-0 flex-col gap-0.5">
          <span className="flex items-center gap-2 text-sm font-medium">
            <span className="truncate">{name}</span>
            {mark}
          </span>
          {lines.filter(Boolean).map((line, at) => (
            <span key={at} className="truncate text-xs text-muted-foreground">
              {line}
            </span>
          ))}
        </span>
      </button>
      <Button
        variant="ghost"
        size="icon"
        aria-label={`${name} を削除`}
        className="absolute inset-y-0 right-3 my-auto size-8 text-muted-foreground opacity-0 group-hover:opacity-100 hover:text-destructive focus-visible:opacity-100"
        onClick={onDelete}
      >
        <Trash2 />
      </Button>
    </li>
  );
}

interface NothingYetProps {
  icon: ReactNode;
  title: string;
  /**
   * Without it the paragraph under the title is left out.
   */
  description?: string;
  createLabel: string;
  onCreate: () => void;
}

export function NothingYet({ icon, title, description, createLabel, onCreate }: NothingYetProps) {
  return (
    <Empty className="py-14">
      <EmptyHeader>
        <EmptyMedia variant="icon">{icon}</EmptyMedia>
        <EmptyTitle>{title}</EmptyTitle>
        {description && <EmptyDescription>{description}</EmptyDescription>}
      </EmptyHeader>
      <Button variant="link" className="text-accent-text" onClick={onCreate}>
        {createLabel}
      </Button>
    </Empty>
  );
}
