import { countFileDiffChanges, countUnifiedDiffChanges, type DiffChangeCounts } from '../code/diff-counts.ts';
import type { ActivityItem } from './activity.ts';
import { readToolCall } from './tool-call.ts';

export interface FileChange {
  id: string;
  filePath: string;
  /** The old path of a moved file. */
  formerPath?: string;
  toolType: 'Edit' | 'Write';
  original: string;
  modified: string;
  /** If this is set, `original` and `modified` are ignored. */
  unifiedDiff?: string;
  error?: string;
}

const UNKNOWN_PATH = 'unknown';

export function changesFiles({ toolName }: ActivityItem): boolean {
  return toolName === 'Edit' || toolName === 'Write';
}

export function collectFileChanges(activities: ActivityItem[]): FileChange[] {
  return activities.filter((activity) => changesFiles(activity) && activity.toolInput).flatMap(changesOf);
}

export function getFileChangeStats({ unifiedDiff, original, modified }: FileChange): DiffChangeCounts {
  return unifiedDiff ? countUnifiedDiffChanges(unifiedDiff) : countFileDiffChanges(original, modified);
}

export function sumFileChangeStats(changes: FileChange[]): DiffChangeCounts {
  const total = { additions: 0, deletions: 0 };
  for (const { additions, deletions } of changes.map(getFileChangeStats)) {
    total.additions += additions;
    total.deletions += deletions;
  }
  return total;
}

const statsByCall = new WeakMap<object, DiffChangeCounts>();

/**
 * Counts the changed lines of a call. Returns undefined if there are none. The counts are cached, because rows are
 * drawn often.
 */
export function computeDiffStats(activity: ActivityItem): DiffChangeCounts | undefined {
  const { toolInput, fileResult } = activity;
  if (typeof toolInput !== 'object' || !toolInput || !changesFiles(activity)) return undefined;
  const key = fileResult ?? toolInput;
  const stats = statsByCall.get(key) ?? sumFileChangeStats(changesOf(activity));
  statsByCall.set(key, stats);
  return stats.additions + stats.deletions > 0 ? stats : undefined;
}

function changesOf(activity: ActivityItem): FileChange[] {
  const call = readToolCall(activity);
  const change = (path: string | undefined, fields: Partial<FileChange>): FileChange => ({
    id: activity.id,
    filePath: path || UNKNOWN_PATH,
    toolType: 'Edit',
    original: '',
    modified: '',
    error: activity.error || undefined,
    ...fields,
  });
  switch (call.kind) {
    case 'edit':
      return [change(call.path, asWholeLines(call))];
    case 'write':
      return [change(call.path, { toolType: 'Write', modified: call.content ?? '' })];
    case 'patch':
      return call.files.map(({ kind, path, formerPath, diff }) =>
        change(path, {
          id: `${activity.id}-${path || UNKNOWN_PATH}`,
          toolType: kind === 'added' ? 'Write' : 'Edit',
          formerPath,
          unifiedDiff: diff,
        }),
      );
    default:
      return [];
  }
}

/**
 * Adds a line break to the end of both texts, unless they already end with one. Without it, the diff would show the
 * note that the file has no line break at its end, although the texts are only parts of the file.
 */
function asWholeLines({ original, modified }: Pick<FileChange, 'original' | 'modified'>) {
  const end = [original, modified].every((text) => !text || text.endsWith('\n')) ? '' : '\n';
  return { original: original && original + end, modified: modified && modified + end };
}
