/*
 * Offers actions that apply to the whole selection. `useBatch` supplies both the combined state of
 * the selected sessions and the operations, so this component keeps no state.
 */
import { Archive, Flag, FlagOff, Trash2 } from 'lucide-react';
import { LabelSubmenu, StatusSubmenu } from '@/components/entities/menu-items.tsx';
import { useMenuComponents } from '@/components/ui/menu-context.tsx';
import { useBatch } from './use-batch.ts';

/** The context menu of a row while several sessions are selected. */
export function BatchSessionMenu() {
  const { MenuItem, Separator } = useMenuComponents();
  // `allFlagged` picks the action, the icon and the text of the flag item together. While it is
  // false, as with a partly flagged selection, the item flags; once it is true, the item removes
  // the flags.
  const batch = useBatch();
  return (
    <>
      <div className="px-2 py-1.5 text-xs text-muted-foreground">{batch.count}件のセッションを選択中</div>
      <Separator />
      <StatusSubmenu activeStateId={batch.activeStatusId} onSelect={batch.setStatus} />
      <LabelSubmenu appliedLabelIds={batch.appliedLabelIds} onToggle={batch.toggleLabel} />
      <MenuItem onSelect={batch.allFlagged ? batch.unflag : batch.flag}>
        {batch.allFlagged ? <FlagOff /> : <Flag className="text-info" />}
        {batch.allFlagged ? 'すべてのフラグを解除' : 'すべてにフラグ'}
      </MenuItem>
      <MenuItem onSelect={batch.archive}>
        <Archive />
        アーカイブ
      </MenuItem>
      <Separator />
      <MenuItem variant="destructive" onSelect={batch.delete}>
        <Trash2 />
        削除
      </MenuItem>
    </>
  );
}
