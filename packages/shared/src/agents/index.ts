export {
  addKeyResult,
  checkInKeyResult,
  createObjective,
  deleteObjective,
  formatGoalsForPrompt,
  getActiveObjectives,
  getGoalsPath,
  getObjectiveProgress,
  loadGoals,
  saveGoals,
  updateObjectiveStatus,
} from './goals.ts';
export { HeartbeatController } from './heartbeat.ts';
export { releaseTakenMessages, takeMessages } from './inbox.ts';
export {
  getMessageQueuePath,
  getPendingMessages,
  getThread,
  loadMessages,
  markDelivered,
  markProcessed,
  pruneOldMessages,
  sendMessage as sendAgentMessage,
  updateMessageStatus,
  type AgentMessage,
  type AgentMessagePriority,
  type AgentMessageStatus,
  type AgentMessageType,
} from './message-bus.ts';
export { evaluateAgentSchedules } from './scheduler-bridge.ts';
export {
  agentExists,
  createAgent,
  deleteAgent,
  getAgentPath,
  getAgentsDir,
  isValidSlug,
  loadAgent,
  loadAgentSummaries,
  loadAllAgents,
  updateAgent,
} from './storage.ts';
