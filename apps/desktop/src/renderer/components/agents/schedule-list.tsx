/*
 * Edits an agent's schedules as a list of boxes that the parent controls. A box reports the fields
 * that changed, `ScheduleList` merges them into the schedule at that position, and the parent
 * receives a complete new list. The cron expression is checked while rendering, so the error
 * follows the typing, but an invalid expression is still passed on.
 */
import type { AgentSchedule } from '@zorva-agent/core';
import { isReadableCron } from '@zorva-agent/shared/scheduler/cron-expression';
import { Plus, X } from 'lucide-react';
import { useId } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import { Card, Checkbox } from './parts.tsx';

/**
 * 09:00 from Monday to Friday. It is the start value of a new schedule, the placeholder and the
 * example in the error text.
 */
const WEEKDAYS_AT_NINE = '0 9 * * 1-5';

interface ScheduleListProps {
  schedules: AgentSchedule[];
  /**
   * Receives the whole list, not just the schedule that changed.
   */
  onChange: (schedules: AgentSchedule[]) => void;
}

/** Identifies schedules by their position, because schedules that were copied by hand have the same id. */
export function ScheduleList({ schedules, onChange }: ScheduleListProps) {
  // A new schedule is enabled from the start, although its prompt is still empty.
  const add = () =>
    onChange([
      ...schedules,
      { id: crypto.randomUUID(), label: 'New Schedule', cron: WEEKDAYS_AT_NINE, prompt: '', enabled: true },
    ]);
  // `with` and `toSpliced` return new arrays and leave `schedules` as it was. Removing position 0
  // of three moves the others to 0 and 1. The boxes can take this shift because the texts they
  // show come from the props.
  return (
    <>
      {schedules.map((schedule, at) => (
        <ScheduleBox
          key={at}
          schedule={schedule}
          onChange={(change) => onChange(schedules.with(at, { ...schedule, ...change }))}
          onRemove={() => onChange(schedules.toSpliced(at, 1))}
        />
      ))}
      <Button variant="outline" size="sm" className="self-start" onClick={add}>
        <Plus className="size-3.5" />
        スケジュールを追加
      </Button>
    </>
  );
}

interface ScheduleBoxProps {
  schedule: AgentSchedule;
  /**
   * Carries just the edited fields, as in `{ cron: '0 8 * * *' }`. The list keeps the others.
   */
  onChange: (change: Partial<AgentSchedule>) => void;
  onRemove: () => void;
}

function ScheduleBox({ schedule, onChange, onRemove }: ScheduleBoxProps) {
  // `timezone` has no input here. It is used for the check and survives edits because the list
  // spreads the old schedule first.
  const { label, cron, timezone, prompt, enabled } = schedule;
  // Links the input to its message for screen readers, with a separate id for each box.
  const errorId = useId();
  const error = findError(cron, timezone);
  return (
    <Card className="flex gap-2 pr-2">
      <div className="flex min-w-0 grow flex-wrap items-center gap-3">
        <Input
          aria-label="ラベル"
          placeholder="ラベル"
          className="grow basis-36"
          value={label}
          onChange={({ target }) => onChange({ label: target.value })}
        />
        <Input
          aria-label="cron"
          placeholder={WEEKDAYS_AT_NINE}
          className="w-36 font-mono [font-variant-ligatures:none]"
          spellCheck={false}
          aria-invalid={error !== undefined}
          aria-describedby={error && errorId}
          value={cron}
          onChange={({ target }) => onChange({ cron: target.value })}
        />
        <label className="flex items-center gap-2 text-sm select-none">
          <Checkbox checked={enabled} onChange={({ target }) => onChange({ enabled: target.checked })} />
          有効
        </label>
        {error && (
          <p id={errorId} className="w-full text-xs text-destructive-text">
            {error}
          </p>
        )}
        <Textarea
          aria-label="実行するプロンプト"
          rows={2}
          placeholder="実行するプロンプト..."
          className="resize-none"
          value={prompt}
          onChange={({ target }) => onChange({ prompt: target.value })}
        />
      </div>
      <Button
        variant="ghost"
        size="icon"
        aria-label="スケジュールを削除"
        className="shrink-0 text-muted-foreground hover:text-destructive"
        onClick={onRemove}
      >
        <X />
      </Button>
    </Card>
  );
}

/** Explains why the schedule can never run. Returns undefined if it can. */
function findError(cron: string, timezone?: string): string | undefined {
  // The first check leaves the time zone out, so a failure can only come from the expression.
  if (!isReadableCron(cron)) return `「分 時 日 月 曜日」として読み取れません（例: ${WEEKDAYS_AT_NINE}）`;
  // The expression is known to be readable by now, so a failure must come from the time zone.
  // Without a time zone this repeats the first check and passes.
  return isReadableCron(cron, timezone) ? undefined : `タイムゾーン「${timezone}」が見つかりません`;
}
