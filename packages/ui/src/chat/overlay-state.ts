import { formatTurnAsMarkdown } from './turn-report.ts';
import type { AssistantTurn } from './turn-utils.ts';
import { classifyFile } from '../lib/file-kinds.ts';
import { parseJson } from '../lib/json.ts';
import type { ActivityItem } from '../tools/activity.ts';
import { changesFiles, collectFileChanges, type FileChange } from '../tools/file-changes.ts';
import { extractOverlayData, type OverlayData } from '../tools/overlay-data.ts';

/** All that can cover the window, as data. `OverlayHost` draws it. */
export type OverlayState =
  | OverlayData
  | { type: 'multi-diff'; changes: FileChange[]; consolidated: boolean; focusedChangeId?: string };

/** An edit opens among all the changes of its turn; a written document opens as a document. */
export function activityOverlay(activity: ActivityItem, turnActivities: ActivityItem[]): OverlayState | null {
  const data = extractOverlayData(activity);
  if (!changesFiles(activity) || data.type === 'document') return data;
  const changes = collectFileChanges(turnActivities);
  const focusedChangeId = collectFileChanges([activity])[0]?.id;
  return changes.length > 0 ? { type: 'multi-diff', changes, consolidated: false, focusedChangeId } : null;
}

export function fileChangesOverlay(activities: ActivityItem[]): OverlayState | null {
  const changes = collectFileChanges(activities);
  return changes.length > 0 ? { type: 'multi-diff', changes, consolidated: true } : null;
}

export function sourceOverlay(markdown: string): OverlayState {
  return { type: 'code', filePath: 'response.md', language: 'markdown', content: markdown };
}

export function turnDetailsOverlay(turn: AssistantTurn): OverlayState {
  return { type: 'document', content: formatTurnAsMarkdown(turn) };
}

/** A longer text is shown as it is written: to format it would stop the window. */
export const MAX_FORMATTED_LENGTH = 1_000_000;

/** Images and PDFs are read by their overlays, all other files by the caller. */
export function fileOverlay(
  filePath: string,
  { content = '', error }: { content?: string; error?: string } = {},
): OverlayState {
  const { type } = classifyFile(filePath);
  if (type === 'image' || type === 'pdf') return { type, filePath };
  if (content.length > MAX_FORMATTED_LENGTH) return { type: 'code', filePath, content, error };
  if (type === 'markdown') return { type: 'document', filePath, content, error };
  const data = type === 'json' ? parseJson(content) : undefined;
  return data === undefined ? { type: 'code', filePath, content, error } : { type: 'json', filePath, data };
}
