import { createContext, type ReactNode, use } from 'react';

/** Functions that the application provides for this package. A control is hidden if its function is missing. */
export interface PlatformActions {
  /** Shows a file in a preview if there is one, otherwise in the system's application. */
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  /** Opens a file in the system's application, without a preview. */
  onOpenFileExternal?: (path: string) => void;
  onReadFile?: (path: string) => Promise<string>;
  onReadFileBinary?: (path: string) => Promise<Uint8Array>;
  /** Used for local images in Markdown, because a page cannot load `file:` addresses. */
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
