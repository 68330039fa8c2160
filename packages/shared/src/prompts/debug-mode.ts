/** Tells an agent in a development build where the application's log is. Empty without one. */
export function formatDebugModeContext(logFilePath?: string): string {
  if (!logFilePath) return '';
  const grep = (pattern: string) => `Grep ${JSON.stringify({ pattern, path: logFilePath, output_mode: 'content' })}`;
  return `## Debug Mode

You run in a development build, in debug mode. You may read and analyse the application's log.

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

Scopes are session, ipc, window, agent and main; levels are error, warn and info. With \`"-C": 2\` Grep also shows the lines around a match.`;
}
