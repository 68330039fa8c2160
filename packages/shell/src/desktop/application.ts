/** What the operating system needs to list, start and name this application. */
export interface Application {
  /** The application's id, as in `ShellOptions`. */
  id: string;
  name: string;
  /** The program's absolute path, followed by its arguments. */
  command: string[];
  /** A PNG file. */
  icon?: string;
  /** If set, the desktop lists the application in its menu as long as the program's file exists. */
  isListed?: boolean;
}
