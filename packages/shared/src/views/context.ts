type TokenFigures = Record<'inputTokens' | 'outputTokens' | 'totalTokens' | 'costUsd' | 'contextTokens', number>;

/** The fields of a session that a view can use. */
export interface ViewSession {
  name?: string;
  preview?: string;
  sessionStatus?: string;
  permissionMode?: string;
  model?: string;
  lastMessageRole?: string;
  lastMessageAt?: number;
  createdAt?: number;
  messageCount?: number;
  isFlagged?: boolean;
  hasUnread?: boolean;
  isProcessing?: boolean;
  labels?: string[];
  tokenUsage?: Partial<TokenFigures>;
}

/** The values that an expression can use. None of them is undefined. */
export type ViewEvaluationContext = ReturnType<typeof buildViewContext>;

export function buildViewContext(session: ViewSession) {
  const sessionStatus = session.sessionStatus || 'todo';
  const labels = session.labels ?? [];
  const usage = session.tokenUsage;
  return {
    name: session.name ?? '',
    preview: session.preview ?? '',
    sessionStatus,
    /** The old name of `sessionStatus`, which stored views may still use. */
    todoState: sessionStatus,
    permissionMode: session.permissionMode ?? '',
    model: session.model ?? '',
    lastMessageRole: session.lastMessageRole ?? '',
    lastUsedAt: session.lastMessageAt ?? 0,
    createdAt: session.createdAt ?? 0,
    messageCount: session.messageCount ?? 0,
    labelCount: labels.length,
    isFlagged: session.isFlagged ?? false,
    hasUnread: session.hasUnread ?? false,
    isProcessing: session.isProcessing ?? false,
    hasPendingPlan: session.lastMessageRole === 'plan',
    tokenUsage: {
      inputTokens: usage?.inputTokens ?? 0,
      outputTokens: usage?.outputTokens ?? 0,
      totalTokens: usage?.totalTokens ?? 0,
      costUsd: usage?.costUsd ?? 0,
      contextTokens: usage?.contextTokens ?? 0,
    },
    labels,
  };
}
