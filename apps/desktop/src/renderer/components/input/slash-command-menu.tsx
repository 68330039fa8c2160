/*
 * Turns slash commands into the rows of a `FilteredList` and reports the chosen one by its id.
 * Each group becomes one inner array, so the list learns where a group begins and ends, but not
 * its id or label.
 */
import { FilteredList } from './filtered-list.tsx';
import { CommandItemContent, type CommandGroup, type SlashCommand, type SlashCommandId } from './slash-commands.tsx';

interface SlashCommandMenuProps {
  commands?: readonly SlashCommand[];
  /** The commands in groups. If this is set, `commands` is ignored. */
  commandGroups?: readonly CommandGroup[];
  activeCommands?: readonly SlashCommandId[];
  onSelect(id: SlashCommandId): void;
  showFilter?: boolean;
  filterPlaceholder?: string;
  className?: string;
}

/** The commands of the "/" menu, as a list for a popover. */
export function SlashCommandMenu(props: SlashCommandMenuProps) {
  // The default of `commandGroups` reads `commands`, so `commands` must stay first in this
  // pattern. The default applies only to undefined: an empty `commandGroups` array gives no rows,
  // even if `commands` has some.
  const { commands = [], commandGroups = [{ id: 'all', commands }], activeCommands = [], onSelect } = props;
  const { showFilter = false, filterPlaceholder = 'Search commands...', className } = props;
  // A `filterPlaceholder` passed without `showFilter` is dropped.
  return (
    <FilteredList
      label="コマンド"
      groups={commandGroups.map((group) =>
        group.commands.map((command) => ({
          id: command.id,
          searchTexts: [command.id, command.label],
          content: <CommandItemContent command={command} isActive={activeCommands.includes(command.id)} />,
          onSelect: () => onSelect(command.id),
        })),
      )}
      defaultId={activeCommands[0]}
      filterPlaceholder={showFilter ? filterPlaceholder : undefined}
      emptyText="No commands found"
      className={className}
    />
  );
}
