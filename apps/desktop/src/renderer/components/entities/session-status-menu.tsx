/*
 * Offers the workspace's statuses as a list that can be searched, with an optional entry for
 * archiving at its end. The component filters the statuses itself and turns off the filtering of
 * `Command`, so the list shows exactly what `statuses` contains. The filter text is its only own
 * state; a choice goes to the caller through the callbacks, and the active status comes back as a
 * prop.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Archive, ArchiveRestore, Check } from 'lucide-react';
import { useState } from 'react';
import {
  Command,
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
} from '@/components/ui/command.tsx';
import { StatusGlyph, useSessionStatuses, type SessionStatusId } from './session-statuses.tsx';

interface SessionStatusMenuProps {
  activeState: SessionStatusId;
  onSelect: (statusId: SessionStatusId) => void;
  isArchived?: boolean;
  onArchive?: () => void;
  onUnarchive?: () => void;
  className?: string;
}

/** The id of the entry for archiving. No status can have this id. */
const ARCHIVE_ENTRY = ':archive';

/** The content of a popover, with the workspace's statuses and a filter field. */
export function SessionStatusMenu({
  activeState,
  onSelect,
  isArchived,
  onArchive,
  onUnarchive,
  className,
}: SessionStatusMenuProps) {
  const [filter, setFilter] = useState('');
  // Looks for the text anywhere in the label, without regard to case or outer spaces: ' DO '
  // becomes 'do' and finds 'Done'. An empty filter keeps each status, because every string
  // includes the empty string.
  const statuses = useSessionStatuses().filter(({ label }) =>
    label.toLowerCase().includes(filter.trim().toLowerCase()),
  );
  // Picks the callback that fits the current state. If that one is missing, the archive entry is
  // left out, even if the other callback is given.
  const toggleArchived = isArchived ? onUnarchive : onArchive;
  // The active status is the initial selection only if the list contains it, so the selection does
  // not point at an entry that is not there. The archive entry is not part of the search, so it
  // disappears as soon as the user types.
  return (
    <Command
      label="ステータス"
      shouldFilter={false}
      defaultValue={statuses.some(({ id }) => id === activeState) ? activeState : undefined}
      className={cn('w-48 bg-transparent', className)}
    >
      <CommandInput autoFocus value={filter} onValueChange={setFilter} placeholder="Filter statuses..." />
      <CommandList className="max-h-[240px] p-1">
        <CommandEmpty>No status found</CommandEmpty>
        {statuses.map(({ id, label }) => (
          <CommandItem
            key={id}
            value={id}
            aria-current={id === activeState}
            className="aria-[current=true]:font-medium"
            onSelect={() => onSelect(id)}
          >
            <StatusGlyph statusId={id} />
            <span className="truncate">{label}</span>
            {id === activeState && <Check className="ml-auto size-3.5" />}
          </CommandItem>
        ))}
        {!filter && toggleArchived && (
          <>
            <CommandSeparator aria-hidden className="my-1" />
            <CommandItem value={ARCHIVE_ENTRY} onSelect={() => toggleArchived()}>
              {isArchived ? <ArchiveRestore className="size-3.5" /> : <Archive className="size-3.5" />}
              {isArchived ? 'Unarchive' : 'Archive'}
            </CommandItem>
          </>
        )}
      </CommandList>
    </Command>
  );
}
