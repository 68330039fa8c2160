/** Ends what the call that returned it began. Calling it again does nothing. */
export type Off = () => void;

export interface Size {
  width: number;
  height: number;
}

/** Screen coordinates; `x` and `y` are the window's top left corner. */
export interface Bounds extends Size {
  x: number;
  y: number;
}

export interface ShellOptions {
  /** Lower-case letters, digits and hyphens. Names the window class and the pages' address, `http://<id>.localhost`. */
  id: string;
  /** The name people see. */
  name: string;
  /** Private folder of this shell: browser profile, helper files. Two running shells never share one. */
  dataDir: string;
  /** The pages' files. */
  pagesDir: string;
  /** In development the pages come from this address; the bridge stays with the shell. */
  devServer?: string;
  /** Files that run in every page before its own scripts: the shell's, then the application's (page-script-options.ts). */
  pageScripts: string[];
  /** Window icon, a PNG file. */
  icon?: string;
  /** A script file that can make a window's first, empty page dark. Without it, that page follows the system. */
  appearanceScript?: string;
  /** The browser's program; without it the usual places are searched. */
  browser?: string;
  headless?: boolean;
  /** Opens a debugging port to every local process: for end-to-end tests only. */
  debuggingPort?: boolean;
  /** Private URL schemes that pages may load images and data from. */
  schemes?: Record<string, SchemeHandler>;
}

export type SchemeHandler = (url: string) => Promise<SchemeReply>;

export interface SchemeReply {
  status: number;
  headers?: Record<string, string>;
  body?: Uint8Array;
}

export interface WindowOptions {
  /** Page file below `pagesDir`, such as `index.html`. */
  page: string;
  query?: Record<string, string>;
  /** Bounds that would put most of the window off the screen are moved back onto it. */
  bounds?: Partial<Bounds> & Size;
  minimumSize?: Size;
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

export interface MessageBox {
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that has the focus at first. */
  defaultButton?: number;
  /** The answer when the box is dismissed. */
  cancelButton?: number;
}

export interface FileChoice {
  many?: boolean;
  /** Extensions without a dot; without it every file can be chosen. */
  extensions?: string[];
}

/**
 * The page's end of the bridge, which the application's script finds as `link`. Values are copied: plain data, and byte
 * arrays as whole arguments or answers. With anything else `call` fails and `tell` throws, and nothing is sent.
 */
export interface PageLink {
  call(channel: string, ...args: unknown[]): Promise<unknown>;
  tell(channel: string, ...args: unknown[]): void;
  hear(channel: string, listener: (...args: unknown[]) => void): Off;
  /** `save` hands over what the page has not saved yet. It runs before the page ends, and the shell waits for it a moment. */
  beforeEnd(save: () => Promise<unknown>): Off;
  versions: { runtime: string; engine: string; shell: string };
}

export type FolderAnswer = { kind: 'chosen'; path: string } | { kind: 'cancelled' } | { kind: 'unavailable' };

/** One folder as the drawn folder picker shows it. */
export interface FolderListing {
  path: string;
  parent: string | null;
  /** Names of the folders inside, hidden ones left out, in reading order. */
  folders: string[];
}
