/*
 * Builds the header of a chat from the session's title, its menu and a share button. Renaming
 * starts in the title menu, which only opens a dialog. The typed text is held here and reaches the
 * session when the dialog is submitted. The share button chooses its icon, label and menu by
 * whether the session already has a shared address.
 */
import { CloudUpload, Info, Share } from 'lucide-react';
import { useState } from 'react';
import { renameSession } from '@/atoms/session-commands.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { shareSession } from '@/components/entities/session-actions.ts';
import { SessionMenu } from '@/components/entities/session-menu.tsx';
import { ShareMenuItems } from '@/components/entities/share-menu-items.tsx';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { RenameDialog } from '@/components/ui/rename-dialog.tsx';
import { ReturnsToComposer } from '@/components/ui/returns-to-composer.tsx';
import { RightSidebarButton } from '@/components/ui/right-sidebar-button.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useCanShare, useHasDocs } from '@/hooks/use-services.ts';
import { openDocs } from '@/lib/doc-links.ts';
import { getSessionTitle } from '@/lib/session-title.ts';

/** A session's title with its menu, and the button for sharing the session. */
export function ChatHeader({ session }: { session: SessionMeta }) {
  const title = getSessionTitle(session);
  const [isRenaming, setIsRenaming] = useState(false);
  // Kept apart from the title, so that typing does not alter the header and a title that changes
  // meanwhile does not replace the typed text.
  const [newName, setNewName] = useState('');

  function startRenaming() {
    // Fills the field each time the dialog opens, so text from a cancelled attempt does not come
    // back.
    setNewName(title);
    setIsRenaming(true);
  }

  function rename() {
    const name = newName.trim();
    // An empty or unchanged name is not sent, but the dialog closes all the same. With the title
    // "Plan", entering " Plan " changes nothing. The dialog does not wait for the renaming to
    // finish.
    if (name && name !== title) void renameSession(session.id, name);
    setIsRenaming(false);
  }

  return (
    <ReturnsToComposer>
      <PanelHeader
        title={title}
        isRegeneratingTitle={session.isAsyncOperationOngoing}
        titleMenu={<SessionMenu sessionId={session.id} onRename={startRenaming} />}
        actions={<ShareButton sessionId={session.id} sharedUrl={session.sharedUrl} />}
        rightSidebarButton={<RightSidebarButton />}
      />
      <RenameDialog
        open={isRenaming}
        onOpenChange={setIsRenaming}
        title="セッション名を変更"
        placeholder="セッション名を入力..."
        value={newName}
        onValueChange={setNewName}
        onSubmit={rename}
      />
    </ReturnsToComposer>
  );
}

function ShareButton({ sessionId, sharedUrl }: { sessionId: string; sharedUrl?: string }) {
  const hasDocs = useHasDocs();
  const canShare = useCanShare();
  // A session that is already shared keeps its button even if sharing is not available, so that
  // its share menu stays within reach. The hooks have to stay above this return, because React
  // needs them in the same order in each render.
  if (!canShare && !sharedUrl) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <HeaderIconButton
          aria-label={sharedUrl ? '共有中' : '共有'}
          icon={
            sharedUrl ? <CloudUpload className="size-4 fill-accent/20 text-accent" /> : <Share className="size-4" />
          }
        />
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" sideOffset={8}>
        {sharedUrl ? (
          <ShareMenuItems sessionId={sessionId} sharedUrl={sharedUrl} />
        ) : (
          <StyledDropdownMenuItem onSelect={() => void shareSession(sessionId)}>
            <CloudUpload />
            オンラインで共有
          </StyledDropdownMenuItem>
        )}
        {hasDocs && (
          <>
            <StyledDropdownMenuSeparator />
            <StyledDropdownMenuItem onSelect={() => void openDocs('sharing')}>
              <Info />
              詳しく見る
            </StyledDropdownMenuItem>
          </>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
