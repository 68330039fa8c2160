/*
 * Draws the strip of small badges that belong to one session: flag, plan, connection, permission
 * mode, labels and sharing. Each badge depends on its own piece of the session's data, so the
 * strip can also be empty. The session comes in as a prop, while the connections and the label
 * definitions are read from atoms. A changed label goes straight to setSessionLabels and not
 * through the row. Label chips and the share button hold back their mouse-down, because the row
 * around them reacts to the same event.
 */
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { atom, useAtomValue } from 'jotai';
import { CloudUpload, Flag } from 'lucide-react';
import type { MouseEvent } from 'react';
import { llmConnectionsAtom, showConnectionIconsAtom } from '@/atoms/connections.ts';
import { setSessionLabels } from '@/atoms/session-commands.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { labelsAtom } from '@/atoms/workspace-data.ts';
import { ConnectionIcon } from '@/components/entities/connection-icon.tsx';
import { describeLabels, LabelChip } from '@/components/entities/label-chip.tsx';
import { ShareMenuItems } from '@/components/entities/share-menu-items.tsx';
import { ListBadge } from '@/components/ui/list-row.tsx';
import { DropdownMenuProvider } from '@/components/ui/menu-context.tsx';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@/components/ui/styled-dropdown.tsx';

/** The connections whose icons are shown. If there is only one connection, its icon would not be useful. */
const connectionsWithIconAtom = atom((get) => {
  const connections = get(llmConnectionsAtom);
  // An empty list makes the lookup in SessionBadges find nothing, so this one place decides for
  // all rows whether icons are drawn.
  return get(showConnectionIconsAtom) && connections.length > 1 ? connections : [];
});

/** The badges below a session's title. If they do not fit, they scroll sideways. */
export function SessionBadges({ session }: { session: SessionMeta }) {
  // A session may have no labels field; the default lets describeLabels work on an empty list.
  const { id, isFlagged, lastMessageRole, permissionMode, sharedUrl, labels: entries = [] } = session;
  // Undefined if the icons are off or no connection has the session's slug. In both cases the icon
  // is left out.
  const connection = useAtomValue(connectionsWithIconAtom).find(({ slug }) => slug === session.llmConnection);
  // Without a permission mode this is not a config object, and the mode badge is left out.
  const mode = permissionMode && PERMISSION_MODE_CONFIG[permissionMode];
  return (
    <span className="scrollbar-hide flex min-w-0 flex-1 items-center gap-1 overflow-x-auto mask-r-from-[calc(100%-16px)] pr-4">
      {isFlagged && (
        <ListBadge role="img" aria-label="フラグ付き" className="bg-info/10 px-1 text-info">
          <Flag className="size-2.5 fill-current" />
        </ListBadge>
      )}
      {lastMessageRole === 'plan' && <ListBadge className="bg-success/10 text-success-text">Plan</ListBadge>}
      {connection && <ConnectionIcon connection={connection} size={14} showTooltip />}
      {mode && <ListBadge className={`${mode.colorClass.bg} ${mode.colorClass.text}`}>{mode.shortName}</ListBadge>}
      {describeLabels(entries, useAtomValue(labelsAtom), (next) => void setSessionLabels(id, next)).map(
        ({ key, label, chip }) =>
          label && (
            <LabelChip key={key} variant="row" tabIndex={-1} label={label} onMouseDown={keepFromRow} {...chip} />
          ),
      )}
      {sharedUrl && (
        <DropdownMenu modal>
          <DropdownMenuTrigger asChild onMouseDown={keepFromRow}>
            <ListBadge
              role="button"
              tabIndex={-1}
              aria-label="共有中"
              className="px-1 outline-none hover:bg-foreground/10"
            >
              <CloudUpload className="size-3" />
            </ListBadge>
          </DropdownMenuTrigger>
          <StyledDropdownMenuContent align="start">
            <DropdownMenuProvider>
              <ShareMenuItems sessionId={id} sharedUrl={sharedUrl} />
            </DropdownMenuProvider>
          </StyledDropdownMenuContent>
        </DropdownMenu>
      )}
    </span>
  );
}

/** Prevents a click on a badge from selecting the session or moving the focus. */
function keepFromRow(event: MouseEvent): void {
  // The browser's default action for a mouse-down would move the focus away from where it is.
  event.preventDefault();
  // The row listens for mouse-down further up the tree and would take this event as a press on the
  // session.
  event.stopPropagation();
}
