import type { Session } from '../../shared/types.ts';

/** Creates a session for a test. Its workspace is "w". */
export function testSession(id: string, fields: Partial<Session> = {}): Session {
  return {
    id,
    workspaceId: 'w',
    workspaceName: '',
    lastMessageAt: 1,
    messages: [],
    isProcessing: false,
    ...fields,
  };
}
