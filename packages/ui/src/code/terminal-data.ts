/**
 * Only the command and its output are required here.
 */
export interface TerminalData {
  command: string;
  output: string;
  exitCode?: number;
  description?: string;
  toolType?: 'bash' | 'grep' | 'glob';
}
