import { join } from 'node:path';
import { isRecord } from '@zorva-agent/core/utils';
import { changeRecords, readRecords } from './shared-records.ts';

/** The labels that the model has written on a tool call for the user. At least one of the two texts is set. */
export interface ToolMetadata {
  intent?: string;
  displayName?: string;
  /** The time of the call. */
  timestamp: number;
}

/**
 * Stores the labels of a session's tool calls in a file in the session's folder, by the ids of the calls. A label is
 * stored before the runtime receives the call, so it can be read as soon as the runtime reports the call.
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
