/*
 * Shows which icon belongs to which command-line tool, in a searchable table with an action for
 * editing the file behind it. One load fetches the mappings, the file's path and the home folder
 * together, and the table, the description and the edit action all draw on that result. It runs
 * again when the window gets the focus and when the edit action closes.
 */
import { Info_DataTable, type ColumnDef } from '@/components/info/info-data-table.tsx';
import { textColumn, ValueBadge } from '@/components/info/table-columns.tsx';
import { shortenHome } from '@/components/input/folders.ts';
import { useLoaded } from '@/hooks/use-setting.ts';
import { t } from '@/i18n/index.ts';
import { onWindowFocus } from '@/lib/window-events.ts';
import type { ToolIconMapping } from '../../../shared/records.ts';
import { EditAction } from '../edit-action.tsx';
import { CardSection } from './page-parts.tsx';

const texts = t((all) => all.appearance);

const COLUMNS: ColumnDef<ToolIconMapping>[] = [
  textColumn<ToolIconMapping>({
    id: 'icon',
    title: texts.icon,
    value: () => '',
    cell: ({ iconDataUrl, displayName }) => (
      <img src={iconDataUrl} alt={displayName} className="size-[20px] object-contain" />
    ),
    isSortable: false,
    minSize: 60,
  }),
  textColumn<ToolIconMapping>({
    id: 'tool',
    title: texts.tool,
    value: ({ displayName }) => displayName,
    cell: ({ displayName }) => <span className="font-medium">{displayName}</span>,
    minSize: 150,
  }),
  textColumn<ToolIconMapping>({
    id: 'commands',
    title: texts.commands,
    // Gives the column one text for all commands: `['git', 'gh']` becomes `git gh`. The cell draws
    // its badges from the array instead, without duplicates, because the command is also the React
    // key.
    value: ({ commands }) => commands.join(' '),
    cell: ({ commands }) => (
      <div className="flex flex-wrap gap-1.5">
        {[...new Set(commands)].map((command) => (
          <ValueBadge key={command} text={command} className="font-mono" />
        ))}
      </div>
    ),
    isSortable: false,
    fillWidth: true,
  }),
];

export function ToolIconsSection() {
  // Until the first load ends, both `value` and `error` are absent, and the table counts that as
  // loading.
  const { value, error, reload } = useLoaded(loadToolIcons, onWindowFocus);
  return (
    <CardSection
      title={texts.toolIcons}
      description={texts.toolIconsDesc + (value?.folder ?? '')}
      action={value && <EditAction editKey="edit-tool-icons" location={value.file} onClose={reload} />}
    >
      <Info_DataTable
        columns={COLUMNS}
        data={value?.mappings ?? []}
        loading={!value && !error}
        error={error}
        searchable={{ placeholder: texts.searchTools }}
        maxHeight={480}
        emptyContent={texts.noToolIcons}
      />
    </CardSection>
  );
}

/**
 * The three requests run side by side. If one fails, the whole load fails, so the section never
 * gets a path without its mappings.
 */
async function loadToolIcons() {
  const { appBridge } = window;
  const [mappings, file, home] = await Promise.all([
    appBridge.getToolIconMappings(),
    appBridge.getToolIconsPath(),
    appBridge.getHomeDir(),
  ]);
  // Cuts off the file name but keeps the separator before it: `~/config/icons.json` becomes
  // `~/config/`. The pattern accepts backslashes too, for Windows paths.
  return { mappings, file, folder: shortenHome(file, home).replace(/[^/\\]*$/, '') };
}
