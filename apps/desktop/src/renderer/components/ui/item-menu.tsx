import { AppWindow, FolderOpen, Trash2 } from 'lucide-react';
import { t } from '@/i18n/index.ts';
import { reportFailure } from '@/lib/failure.ts';
import { useMenuComponents } from './menu-context.tsx';

interface ItemMenuProps {
  onOpenInNewWindow: () => void;
  onShowInFinder: () => Promise<void>;
  deleteLabel: string;
  /** Absent if the item cannot be deleted from this menu. */
  onDelete?: () => void;
}

/** The menu entries for an item that is a folder on the disk. They work in a dropdown menu and in a context menu. */
export function ItemMenu({ onOpenInNewWindow, onShowInFinder, deleteLabel, onDelete }: ItemMenuProps) {
  const { MenuItem, Separator } = useMenuComponents();
  return (
    <>
      <MenuItem onClick={onOpenInNewWindow}>
        <AppWindow />
        {t((texts) => texts.appMenu.openInNewWindow)}
      </MenuItem>
      <MenuItem
        onClick={() => onShowInFinder().catch((error) => reportFailure('フォルダを表示できませんでした', error))}
      >
        <FolderOpen />
        Finderで表示
      </MenuItem>
      {onDelete && (
        <>
          <Separator />
          <MenuItem variant="destructive" onClick={onDelete}>
            <Trash2 />
            {deleteLabel}
          </MenuItem>
        </>
      )}
    </>
  );
}
