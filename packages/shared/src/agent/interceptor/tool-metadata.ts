import { join } from 'node:path';
import { isRecord } from '@zorva-agent/core/utils';
import { changeRecords, readRecords } from './shared-records.ts';

/** What the model wrote on a tool call for the user to read. At least one of the two texts is there. */
export interface ToolMetadata {
  intent?: string;
  displayName?: string;
  /** When the model made the call. */
  timestamp: number;
}

/**
 * The labels of a session's tool calls, by the id of the call. They lie in the session's folder, where the runtime's
 * process puts them before the runtime hears of the call.
 */
export const toolMetadataStore = {
  get(toolUseId: string, sessionDir?: string): ToolMetadata | undefined {
    return sessionDir ? toolMetadataStore.getAll(sessionDir).get(toolUseId) : undefined;
  },
  getAll(sessionDir: string): Map<string, ToolMetadata> {
    return readRecords(fileIn(sessionDir), isToolMetadata);
  },
  set(toolUseId: string, metadata: ToolMetadata, sessionDir: string): Promise<void> {
    return changeRecords(fileIn(sessionDir), isToolMetadata, (all) => all.set(toolUseId, metadata));
  },
};

function fileIn(sessionDir: string): string {
  return join(sessionDir, 'tool-metadata.json');
}

function isToolMetadata(value: unknown): value is ToolMetadata {
  const isText = (text: unknown) => text === undefined || typeof text === 'string';
  return isRecord(value) && isText(value.intent) && isText(value.displayName) && typeof value.timestamp === 'number';
}
