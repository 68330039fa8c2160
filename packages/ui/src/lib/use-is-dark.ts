import { useSyncExternalStore } from 'react';

export function isDarkDocument(): boolean {
  return document.documentElement.classList.contains('dark');
}

/**
 * Whether the page is dark. Only needed for choices that a style sheet cannot make, such as a highlighting theme or a
 * colour that comes as data.
 */
export function useIsDark(): boolean {
  return useSyncExternalStore(watchRootClass, isDarkDocument);
}

function watchRootClass(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}
