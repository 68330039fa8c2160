/** How the system knows and starts this application. */
export interface Application {
  /** As in `ShellOptions`. */
  id: string;
  name: string;
  /** The program's absolute path, and its arguments. */
  command: string[];
  /** A PNG file. */
  icon?: string;
  /** The desktop lists it among its applications as long as the program exists. */
  isListed?: boolean;
}
