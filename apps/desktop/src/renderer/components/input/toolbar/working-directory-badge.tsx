import { Check, House } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';
import { FilteredList, type ListRow } from '../filtered-list.tsx';
import { FolderRow } from '../folder-row.tsx';
import { getFolderName, formatPathForDisplay, sortByName } from '../folders.ts';
import { useRecentFolders } from '../use-recent-folders.ts';
import { FreeFormInputContextBadge } from './context-badge.tsx';

interface WorkingDirectoryBadgeProps {
  workingDirectory?: string;
  /** The session's own folder. If it is also the working directory, the badge shows that no folder is chosen. */
  sessionFolderPath?: string;
  isEmptySession?: boolean;
  onWorkingDirectoryChange(path: string): void;
}

/** If the list has more folders than this, it has a filter field. */
const FEW_FOLDERS = 5;

export function WorkingDirectoryBadge(props: WorkingDirectoryBadgeProps) {
  const { workingDirectory, sessionFolderPath, isEmptySession, onWorkingDirectoryChange } = props;
  const [isOpen, setIsOpen] = useState(false);
  const { recentFolders, homeDir, onSelectFolder } = useRecentFolders(onWorkingDirectoryChange);
  const folder = workingDirectory === sessionFolderPath ? undefined : workingDirectory;
  const others = sortByName(recentFolders.filter((path) => path !== workingDirectory));

  async function browse() {
    // Moves the focus to the composer, because the dialog will return the focus to the element that had it before. The
    // row of the list that has the focus now will be gone by then.
    raiseWindowEvent('zorva:focus-input', undefined);
    try {
      const path = await window.appBridge.openFolderDialog();
      if (path) onSelectFolder(path);
    } catch (error) {
      reportFailure('フォルダを選択できませんでした', error);
    }
  }

  const closing = (act: () => unknown) => () => {
    setIsOpen(false);
    act();
  };
  const rowOf = (path: string): ListRow => ({
    id: path,
    searchTexts: [path],
    content: (
      <>
        <FolderRow name={getFolderName(path)} place={formatPathForDisplay(path, homeDir)} />
        {path === folder && <Check aria-label="選択中" className="size-3.5 shrink-0" />}
      </>
    ),
    onSelect: path === folder ? undefined : closing(() => onSelectFolder(path)),
  });
  const actions: ListRow[] = [{ id: 'browse', content: 'フォルダを選択...', onSelect: closing(browse) }];
  if (folder && sessionFolderPath) {
    actions.push({
      id: 'reset',
      content: 'リセット',
      onSelect: closing(() => onWorkingDirectoryChange(sessionFolderPath)),
    });
  }

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <FreeFormInputContextBadge
          icon={<House />}
          label={folder ? getFolderName(folder) : 'Work in Folder'}
          tooltip={folder ? <FolderFacts key={folder} folder={folder} homeDir={homeDir} /> : '作業ディレクトリを選択'}
          hasSelection={Boolean(folder)}
          isExpanded={isEmptySession}
          showChevron
          isOpen={isOpen}
        />
      </PopoverTrigger>
      <PopoverContent
        aria-label="作業ディレクトリ"
        side="top"
        align="start"
        sideOffset={8}
        className="w-auto max-w-[400px] min-w-[200px] p-0"
      >
        <FilteredList
          label="作業ディレクトリ"
          groups={[folder ? [rowOf(folder)] : [], others.map(rowOf)]}
          actions={actions}
          filterPlaceholder={others.length > FEW_FOLDERS ? 'フォルダを絞り込み...' : undefined}
          emptyText="フォルダが見つかりません"
        />
      </PopoverContent>
    </Popover>
  );
}

/** Loads the branch each time it is shown, because an agent may have changed it. */
function FolderFacts({ folder, homeDir }: { folder: string; homeDir: string }) {
  const [branch, setBranch] = useState<string | null>(null);
  useEffect(() => {
    window.appBridge
      .getGitBranch(folder)
      .then(setBranch, (error: unknown) => console.error('Failed to find the branch:', error));
  }, [folder]);
  return (
    <>
      <p className="font-medium">作業ディレクトリ</p>
      <p className="opacity-70">{formatPathForDisplay(folder, homeDir)}</p>
      {branch && <p className="opacity-70">ブランチ: {branch}</p>}
    </>
  );
}
