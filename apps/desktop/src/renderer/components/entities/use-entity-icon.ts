import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { getIcon, loadIcon, subscribeToIcons } from '@/lib/icon-cache.ts';
import { configuredIcon, type IconRequest, type ResolvedEntityIcon } from '@/lib/icon-requests.ts';

/** An icon that was loaded once shows in the first frame, and follows its file from then on. */
export function useEntityIcon(request: IconRequest): ResolvedEntityIcon {
  const stored = useSyncExternalStore(subscribeToIcons, () => getIcon(request));
  const load = useEffectEvent(() => void loadIcon(request));
  const inputs = JSON.stringify(request);
  useEffect(() => load(), [inputs]);
  return configuredIcon(request) ?? stored;
}
