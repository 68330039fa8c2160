import type { LlmConnection } from '@zorva-agent/core';
import { refreshLlmConnections } from '@/atoms/connections.ts';
import type { Outcome } from '../../../../shared/records.ts';

// Each function sends a change to the main process. It resolves when the window's list of connections contains the
// change, and rejects with the reason if the main process refuses the change.

export const makeDefaultConnection = (slug: string) => applied(window.appBridge.setDefaultLlmConnection(slug));

export const deleteConnection = (slug: string) => applied(window.appBridge.deleteLlmConnection(slug));

export async function changeConnection(slug: string, changes: Partial<LlmConnection>): Promise<void> {
  const stored = await window.appBridge.getLlmConnection(slug);
  if (!stored) throw new Error(`設定から接続「${slug}」を読み取れません。`);
  await applied(window.appBridge.saveLlmConnection({ ...stored, ...changes }));
}

async function applied(request: Promise<Outcome>): Promise<void> {
  const outcome = await request;
  if (!outcome.success) throw new Error(outcome.error);
  await refreshLlmConnections();
}
