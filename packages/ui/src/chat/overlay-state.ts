import { classifyFile } from '../lib/file-kinds.ts';
import { parseJson } from '../lib/json.ts';
import type { ActivityItem } from '../tools/activity.ts';
import { changesFiles, collectFileChanges, type FileChange } from '../tools/file-changes.ts';
import { extractOverlayData, type OverlayData } from '../tools/overlay-data.ts';
import { formatTurnAsMarkdown } from './turn-report.ts';
import type { AssistantTurn } from './turn-utils.ts';

/**
 * The overlay that covers the window, such as a document or a diff, with the data that it shows. `OverlayHost` draws
 * it.
 */
export type OverlayState =
  | OverlayData
  | { type: 'multi-diff'; changes: FileChange[]; consolidated: boolean; focusedChangeId?: string };

/** An edit opens as a diff, together with all other changes of its turn. A written document opens as a document. */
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

/** Longer texts are shown unformatted, because formatting them would freeze the window. */
export const MAX_FORMATTED_LENGTH = 1_000_000;

/**
 * Returns the overlay that shows a file. The caller passes the content of the file, except for images and PDFs, which
 * their overlays read themselves.
 */
export function fileOverlay(
  filePath: string,
  { content = '', error }: { content?: string; error?: string } = {},
): OverlayState {
  const { type } = classifyFile(filePath);
  if (type === 'image' || type === 'pdf') return { type, filePath };
  if (content.length > MAX_FORMATTED_LENGTH) return { type: 'code', filePath, content, error };
  if (type === 'markdown') return { type: 'document', filePath, content, error };
  if (type === 'json' && !content && !error) return { type, filePath, data: undefined };
  const data = type === 'json' ? parseJson(content) : undefined;
  return data === undefined ? { type: 'code', filePath, content, error } : { type: 'json', filePath, data };
}
