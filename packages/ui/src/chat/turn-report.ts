import { fieldsIn, parseJsonStructure, stringifyJson } from '../lib/json.ts';
import type { ActivityStatus } from '../tools/activity.ts';
import type { ActivityItem, AssistantTurn } from './turn-utils.ts';

const COUNTED = { running: 'running', completed: 'completed', error: 'failed' };
const MARKS: Partial<Record<ActivityStatus, string>> = { completed: '✅', error: '❌', running: '⏳' };
const PAUSED = '\u23F8\uFE0F';

export function summarizeActivities({ activities }: AssistantTurn): string {
  const parts = Object.entries(COUNTED).flatMap(([counted, word]) => {
    const count = activities.filter(({ status }) => status === counted).length;
    return count > 0 ? [`${count} ${word}`] : [];
  });
  return parts.join(', ') || 'No activities';
}

export function formatTurnAsMarkdown(turn: AssistantTurn): string {
  const { intent, isComplete, activities, response } = turn;
  const lines = [
    `# ${intent || 'Turn Details'}`,
    '',
    `**Status:** ${isComplete ? 'Complete' : 'In Progress'} · ${summarizeActivities(turn)}`,
    '',
  ];
  if (activities.length > 0) lines.push('---', '', '## Activities', '', ...activities.flatMap(activityLines));
  if (response?.text) lines.push('---', '', '## Response', '', response.text);
  return lines.join('\n');
}

function activityLines({ type, status, toolName, intent, toolInput, content, error }: ActivityItem): string[] {
  if (type === 'intermediate') return ['### 💭 Commentary', '', ...(content ? [content] : []), ''];
  if (!toolName) return [];
  const lines = [`### ${MARKS[status] ?? PAUSED} ${toolName}`, ''];
  if (intent) lines.push(`> ${intent}`, '');
  if (Object.keys(fieldsIn(toolInput)).length > 0)
    lines.push('**Input:**', fenced(stringifyJson(toolInput, 2), 'json'), '');
  if (content) {
    const data = parseJsonStructure(content);
    lines.push('**Result:**', data === undefined ? fenced(content) : fenced(stringifyJson(data, 2), 'json'), '');
  }
  if (error) lines.push('**Error:**', fenced(error), '');
  return lines;
}

/**
 * Puts the text into a fenced code block. The fence is longer than any row of backticks in the text, so that the text
 * cannot end the block.
 */
function fenced(text: string, language = ''): string {
  const longest = (text.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length), 2);
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}
