/*
 * Describes one inline menu as a plain object, without state or hooks of its own. Whoever shows
 * the menu calls `rows` with the current query and gets the matching commands, each under the
 * label of its group, followed by the matching folders. A chosen row only reports its id or path
 * through the callbacks in the options, so the caller decides what the choice changes.
 */
import { FolderRow } from '../folder-row.tsx';
import { getFolderName, shortenHome, sortByName } from '../folders.ts';
import { CommandItemContent, DEFAULT_SLASH_COMMAND_GROUPS, type SlashCommandId } from '../slash-commands.tsx';
import { type InlineMenu, signPattern } from './inline-menu.ts';
import { containsQuery } from './scoring.ts';

interface SlashMenuOptions {
  activeCommands: readonly SlashCommandId[];
  recentFolders: readonly string[];
  homeDir: string;
  onSelectCommand(id: SlashCommandId): void;
  onSelectFolder(path: string): void;
}

/** The "/" menu. It offers the permission modes, Ultrathink and the recent working directories. */
export function slashMenu(options: SlashMenuOptions): InlineMenu {
  const { activeCommands, recentFolders, homeDir } = options;
  return {
    name: 'コマンド',
    pattern: signPattern('/'),
    hint: 'Use @ for skills and files',
    className: 'max-w-[260px] min-w-[220px]',
    // The rows are filtered but not scored, so commands keep the order of their groups. A command
    // also matches by a word that occurs only in its id or description.
    rows: (query) => [
      ...DEFAULT_SLASH_COMMAND_GROUPS.flatMap(({ label: section, commands }) =>
        commands
          .filter(({ id, label, description }) => containsQuery(query, id, label, description))
          .map((command) => ({
            key: command.id,
            section,
            content: <CommandItemContent command={command} isActive={activeCommands.includes(command.id)} />,
            onChoose: () => options.onSelectCommand(command.id),
          })),
      ),
      ...sortByName(recentFolders.filter((path) => containsQuery(query, path))).map((path) => ({
        key: path,
        section: 'Recent Working Directories',
        content: <FolderRow name={getFolderName(path)} place={shortenHome(path, homeDir)} />,
        onChoose: () => options.onSelectFolder(path),
      })),
    ],
  };
}
