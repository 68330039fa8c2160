import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import { createLogger, readJsonFileSync, writeJsonFileSync } from '../../utils/index.ts';
import { getWorkspaceDataPath } from '../workspace-data.ts';

// Other programs use this module. The application itself does not.

// The files in which older versions stored one conversation and one plan for each workspace.

const log = createLogger('config');

/** Never throws. A tool input that cannot be written as JSON is left out. */
export function saveWorkspaceConversation(workspaceId: string, messages: StoredMessage[], tokenUsage: unknown): void {
  const save = (written: StoredMessage[]) =>
    write(conversationPath(workspaceId), { messages: written, tokenUsage, savedAt: Date.now() });
  try {
    return save(messages);
  } catch (error) {
    const types = messages.map(({ type }) => type).join(', ');
    log.error('Failed to save workspace conversation:', error);
    log.error(`Message count: ${messages.length}, message types: ${types}`);
  }
  try {
    save(messages.map(withWritableInput));
    log.debug('Saved sanitized workspace conversation successfully');
  } catch (error) {
    log.error('Failed to save even sanitized workspace conversation:', error);
  }
}

export function loadWorkspaceConversation(workspaceId: string): unknown {
  return readOrNull(conversationPath(workspaceId));
}

export function clearWorkspaceConversation(workspaceId: string): void {
  const file = conversationPath(workspaceId);
  if (existsSync(file)) write(file, {});
  clearWorkspacePlan(workspaceId);
}

export function saveWorkspacePlan(workspaceId: string, plan: unknown): void {
  write(planPath(workspaceId), plan);
}

export function loadWorkspacePlan(workspaceId: string): unknown {
  return readOrNull(planPath(workspaceId));
}

export function clearWorkspacePlan(workspaceId: string): void {
  rmSync(planPath(workspaceId), { force: true });
}

function write(file: string, value: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  writeJsonFileSync(file, value);
}

function conversationPath(workspaceId: string): string {
  return join(getWorkspaceDataPath(workspaceId), 'conversation.json');
}

function planPath(workspaceId: string): string {
  return join(getWorkspaceDataPath(workspaceId), 'plan.json');
}

function readOrNull(file: string): unknown {
  try {
    return readJsonFileSync(file);
  } catch {
    return null;
  }
}

function withWritableInput(message: StoredMessage, index: number): StoredMessage {
  const { toolInput, toolName } = message;
  try {
    JSON.stringify(toolInput);
    return message;
  } catch (error) {
    const keys = Object.keys(toolInput ?? {}).join(', ');
    log.error(`Not writable: message ${index} toolInput (tool: ${toolName}), keys: ${keys}, error: ${error}`);
    return { ...message, toolInput: { error: '[non-serializable input]' } };
  }
}
