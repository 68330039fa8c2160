import { runInNewContext } from 'node:vm';
import { formatLabelEntry } from '@zorva-agent/shared/labels';
import { evaluateAutoLabels } from '@zorva-agent/shared/labels/auto';
import { listLabels } from '@zorva-agent/shared/labels/storage';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from './managed-session.ts';
import { persistSession } from './persistence.ts';
import type { SessionRegistry } from './session-registry.ts';

const log = createLogger('session');

/** For one rule. Most need less than a millisecond. */
const SEARCH_TIME_LIMIT_MS = 100;

/** Adds the labels that the message earns by the workspace's rules. The message is sent whatever happens here. */
export function applyAutoLabels(registry: SessionRegistry, session: ManagedSession, messageText: string): void {
  try {
    const { workspace, labels = [] } = session;
    const matches = evaluateAutoLabels(messageText, listLabels(workspace.rootPath), withinTimeLimit);
    const entries = matches.map(({ labelId, value }) => formatLabelEntry(labelId, value));
    const added = entries.filter((entry) => !labels.includes(entry));
    if (added.length === 0) return;
    session.labels = [...labels, ...added];
    persistSession(session);
    registry.sendEvent(session, { type: 'labels_changed', labels: session.labels });
  } catch (error) {
    log.warn(`Auto-label evaluation failed for session ${session.id}:`, error);
  }
}

/** Nothing else can stop a regular expression that has begun. */
function withinTimeLimit<T>(search: () => T): T {
  return runInNewContext('search()', { search }, { timeout: SEARCH_TIME_LIMIT_MS });
}
