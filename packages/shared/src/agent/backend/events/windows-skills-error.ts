import type { TypedError } from '@zorva-agent/core';

/**
 * Explains a failure that occurs only on Windows. The runtime fails if a certain folder is missing, and only an
 * administrator can create this folder.
 */
export function buildWindowsSkillsDirError(text: string): TypedError | null {
  if (!text.includes('ENOENT') || !text.includes('skills')) return null;
  const folder = /scandir\s+'([^']+)'/.exec(text)?.[1] ?? 'C:\\ProgramData\\ClaudeCode\\.claude\\skills';
  if (!/^[a-z]:\\/i.test(folder)) return null;
  return {
    code: 'unknown_error',
    title: 'Windows Setup Required',
    message: `The SDK requires a directory that doesn't exist: ${folder} — Create this folder in File Explorer, then restart the app.`,
    details: ['PowerShell (run as Administrator):', `New-Item -ItemType Directory -Force -Path "${folder}"`],
    actions: [],
    canRetry: true,
    originalError: text,
  };
}
