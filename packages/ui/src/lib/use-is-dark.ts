import { useSyncExternalStore } from 'react';

export function isDarkDocument(): boolean {
  return document.documentElement.classList.contains('dark');
}

/** For what a style sheet cannot decide: the name of a highlighting theme, a colour given as data. */
export function useIsDark(): boolean {
  return useSyncExternalStore(watchRootClass, isDarkDocument);
}

function watchRootClass(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}
