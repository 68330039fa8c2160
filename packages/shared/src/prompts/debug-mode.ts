/** Tells an agent in debug mode where the application's log is. Returns an empty string if there is no log file. */
export function formatDebugModeContext(logFilePath?: string): string {
  if (!logFilePath) return '';
  const grep = (pattern: string) => `Grep ${JSON.stringify({ pattern, path: logFilePath, output_mode: 'content' })}`;
  return `## Debug Mode

The application runs in debug mode. You may read and analyse its log.

### Log Access

The log is \`${logFilePath}\`. It has a JSON object on each line, the newest last:

\`\`\`json
{"timestamp":"2026-01-05T06:07:08.901Z","level":"error","scope":"session","message":["Could not send:","timed out"]}
\`\`\`

### Querying Logs

\`\`\`
${grep('"scope":"session"')}
${grep('"level":"error"')}
${grep('OAuth')}
tail -n 50 '${logFilePath}'
\`\`\`

Among the scopes are session, ipc, window, hook-system and main, and some lines have none; levels are error, warn, info and debug. With \`"-C": 2\` Grep also shows the lines around a match.`;
}
