import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { getIcon, loadIcon, subscribeToIcons } from '@/lib/icon-cache.ts';
import { configuredIcon, type IconRequest, type ResolvedEntityIcon } from '@/lib/icon-requests.ts';

/** Returns an icon, and follows changes of its file. If the icon was loaded before, it appears in the first frame. */
export function useEntityIcon(request: IconRequest): ResolvedEntityIcon {
  const stored = useSyncExternalStore(subscribeToIcons, () => getIcon(request));
  const load = useEffectEvent(() => void loadIcon(request));
  const inputs = JSON.stringify(request);
  useEffect(() => load(), [inputs]);
  return configuredIcon(request) ?? stored;
}
