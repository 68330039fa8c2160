/** Undoes the call that returned it, such as adding a listener. Calling it again does nothing. */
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
  /** Lower-case letters, digits and hyphens. Used as window class and in the pages' address, `http://<id>.localhost`. */
  id: string;
  /** The name people see. */
  name: string;
  /** Folder for the browser's profile and the helper extension. Two running shells must not share it. */
  dataDir: string;
  /** The folder with the pages' files. */
  pagesDir: string;
  /**
   * The address of a development server that serves the pages instead of `pagesDir`. The pages still get their link to
   * the main process.
   */
  devServer?: string;
  /**
   * The files of the scripts that run in every page before the page's own scripts: first the shell's, then the
   * application's. See page-script-options.ts.
   */
  pageScripts: string[];
  /** Window icon, a PNG file. */
  icon?: string;
  /**
   * A script that can make a new window's blank page dark. Without this script, the page is dark if the system uses
   * dark colours.
   */
  appearanceScript?: string;
  /** The browser's program. If absent, the usual places are searched. */
  browser?: string;
  headless?: boolean;
  /** Opens a debugging port that every local process can use. For end-to-end tests only. */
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
  /** A place that would put most of the window off the screen is moved back onto the screen. */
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
  /** The index that is returned when the person closes the box with Escape. */
  cancelButton?: number;
}

export interface FileChoice {
  many?: boolean;
  /** Such as `png`, without a dot. If absent, every file can be chosen. */
  extensions?: string[];
}

/**
 * The page's link to the main process, which the application's script finds as `link`. Each argument and result is
 * copied, so it must be plain data or a byte array. With any other value, such as an object that contains a byte array,
 * `call` fails and `tell` throws.
 */
export interface PageLink {
  call(channel: string, ...args: unknown[]): Promise<unknown>;
  tell(channel: string, ...args: unknown[]): void;
  hear(channel: string, listener: (...args: unknown[]) => void): Off;
  /**
   * Registers a function that sends what the page has not saved yet. Before the page ends, the shell calls this
   * function and gives it a moment to finish.
   */
  beforeEnd(save: () => Promise<unknown>): Off;
  versions: { runtime: string; engine: string; shell: string };
}

export type FolderAnswer = { kind: 'chosen'; path: string } | { kind: 'cancelled' } | { kind: 'unavailable' };

/** The content of a folder, for the shell's own folder picker. */
export interface FolderListing {
  path: string;
  parent: string | null;
  /** The sorted names of the folders inside, without hidden ones. */
  folders: string[];
}
