/*
 * Supplies the sharing part of a session's menu, built from the entry components of the menu
 * around it. It keeps no state, so it changes between its two forms only when the caller passes a
 * different `sharedUrl`. The actions report their own results, so the entries start them and do
 * nothing further.
 */
import { CloudUpload, Copy, Globe, Link2Off, RefreshCw } from 'lucide-react';
import { useMenuComponents } from '@/components/ui/menu-context.tsx';
import { copyLink, openLink, revokeShare, shareSession, updateShare } from './session-actions.ts';

/** The menu entry for sharing a session. If the session is already shared, these are the entries for its link. */
export function ShareMenuItems({ sessionId, sharedUrl }: { sessionId: string; sharedUrl?: string | null }) {
  const { MenuItem, Separator } = useMenuComponents();
  // Null, undefined and an empty string all count as not shared. Below this check, `sharedUrl` is
  // a real string that can be opened and copied.
  if (!sharedUrl) {
    return (
      <MenuItem onSelect={() => shareSession(sessionId)}>
        <CloudUpload />
        共有
      </MenuItem>
    );
  }
  return (
    <>
      <MenuItem onSelect={() => openLink(sharedUrl)}>
        <Globe />
        ブラウザで開く
      </MenuItem>
      <MenuItem onSelect={() => copyLink(sharedUrl)}>
        <Copy />
        リンクをコピー
      </MenuItem>
      <MenuItem onSelect={() => updateShare(sessionId)}>
        <RefreshCw />
        共有を更新
      </MenuItem>
      <Separator />
      <MenuItem variant="destructive" onSelect={() => revokeShare(sessionId)}>
        <Link2Off />
        共有を停止
      </MenuItem>
    </>
  );
}
