/**
 * What `TerminalOutput` receives; without `exitCode` it shows no exit badge.
 */
export interface TerminalOverlayData {
  command: string;
  output: string;
  exitCode?: number;
  description?: string;
  toolType?: 'bash' | 'grep' | 'glob';
}
