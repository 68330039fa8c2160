/** This application, as the system starts it. */
export interface Application {
  /** As in `ShellOptions`. */
  id: string;
  name: string;
  /** The program with its whole path, and its arguments. */
  command: string[];
  /** A PNG file. */
  icon?: string;
  /** Stands among the desktop's applications, as long as its program is there. */
  isListed?: boolean;
}
