import { normalizePath } from '../../utils/index.ts';

/** Returns a one-line hint for a write to a wrong path, or null. */
export function getPathHint(targetPath: string, plansFolderPath: string): string | null {
  const target = normalizePath(targetPath).toLowerCase();
  const plansFolder = normalizePath(plansFolderPath);
  const sessionOf = (path: string) => /sessions\/([^/]+)/i.exec(path)?.[1];

  if (target.includes('/sessions/') && !target.includes('/plans/') && !target.includes('/data/')) {
    return 'Hint: Write to the /plans/ or /data/ subfolder, not the session folder directly.';
  }
  const targetSession = sessionOf(target);
  const session = sessionOf(plansFolder);
  if (targetSession && session && targetSession !== session.toLowerCase()) {
    return `Hint: Wrong session ID. Current session is "${session}".`;
  }
  if (target.includes('/.zorva-agent/workspaces/') && !target.includes('/sessions/')) {
    return 'Hint: Write to the session plans or data folder, not the workspace root.';
  }
  if (!target.includes('/.zorva-agent/')) {
    return 'Hint: Files must be written to the session plans or data folder. Use plansFolderPath or dataFolderPath from <session_state>.';
  }
  return null;
}
