import { runInNewContext } from 'node:vm';
import type { LabelConfig } from '@zorva-agent/core';
import { formatLabelEntry } from '@zorva-agent/shared/labels';
import { evaluateAutoLabels } from '@zorva-agent/shared/labels/auto';
import { listLabels } from '@zorva-agent/shared/labels/storage';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { persistSession } from '../storage/persistence.ts';

const log = createLogger('session');

/** The time limit for all rules together. The rules of most workspaces need less than a millisecond. */
const SEARCH_TIME_LIMIT_MS = 100;

/**
 * Adds the labels that the workspace's rules find for a message. Never throws, so that the message is sent in any case.
 */
export function applyAutoLabels(session: ManagedSession, messageText: string): void {
  const { workspace, labels = [] } = session;
  const added = findAutoLabels(workspace.rootPath, messageText).filter((entry) => !labels.includes(entry));
  if (added.length === 0) return;
  session.labels = [...labels, ...added];
  persistSession(session);
  session.tell({ type: 'labels_changed', labels: session.labels });
}

/** Returns an empty list when the rules cannot be read. */
export function findAutoLabels(workspaceRoot: string, messageText: string): string[] {
  try {
    const matches = findMatches(messageText, listLabels(workspaceRoot));
    return matches.map(({ labelId, value }) => formatLabelEntry(labelId, value));
  } catch (error) {
    log.warn(`Auto-label evaluation failed in ${workspaceRoot}:`, error);
    return [];
  }
}

/**
 * Runs all rules within one time limit, because setting a limit for each rule would take longer than running the rule.
 * When the limit is reached, the whole search starts again. A rule that has reached the limit twice is skipped. The
 * first time can be an accident on a busy machine.
 */
function findMatches(text: string, labels: LabelConfig[]) {
  const overruns = new Map<number, number>();
  const isSlow = (rule: number) => overruns.get(rule) === 2;
  for (;;) {
    let rule = 0;
    const searchWithRule = <T>(search: () => T): T => {
      if (isSlow(++rule)) throw new Error('It takes too long');
      return search();
    };
    try {
      return withinTimeLimit(() => evaluateAutoLabels(text, labels, searchWithRule));
    } catch (error) {
      if (isSlow(rule)) throw error;
      overruns.set(rule, (overruns.get(rule) ?? 0) + 1);
    }
  }
}

/** Runs the search in a VM context, because only its `timeout` can stop a running regular expression. */
function withinTimeLimit<T>(search: () => T): T {
  return runInNewContext('search()', { search }, { timeout: SEARCH_TIME_LIMIT_MS });
}
