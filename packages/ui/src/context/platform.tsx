import { createContext, type ReactNode, use } from 'react';

/** All that this package asks of its host. A control whose action is missing is left out. */
export interface PlatformActions {
  /** Shows a file in a preview where there is one, or else in the system's application. */
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  /** Hands a file to the system's application, without any preview. */
  onOpenFileExternal?: (path: string) => void;
  onReadFile?: (path: string) => Promise<string>;
  onReadFileBinary?: (path: string) => Promise<Uint8Array>;
  /** For local images in Markdown: a page cannot load `file:` addresses. */
  onReadFileDataUrl?: (path: string) => Promise<string>;
  onRevealInFinder?: (path: string) => void;
  onSetTrafficLightsVisible?: (isVisible: boolean) => void;
}

const NO_ACTIONS: PlatformActions = {};
const PlatformContext = createContext(NO_ACTIONS);

export function PlatformProvider({
  actions = NO_ACTIONS,
  children,
}: {
  actions?: PlatformActions;
  children: ReactNode;
}) {
  return <PlatformContext value={actions}>{children}</PlatformContext>;
}

export function usePlatform(): PlatformActions {
  return use(PlatformContext);
}
