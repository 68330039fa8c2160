/*
 * Stands in for the main process in the playground by answering the renderer's requests with fixed
 * sample data. A request arrives as a channel name, is translated to a member name, and is then
 * looked up in the table of answers. Anything without an answer is logged and rejected, so a
 * component that needs more shows up as an error instead of waiting forever. Most state stays in
 * the page; the exception here is sendMessage, which updates the session store.
 */
import { updateSessionById } from '@/atoms/sessions.ts';
import { createAppBridge } from '../../bridge/create-app-bridge.ts';
import { REQUEST_MEMBERS } from '../../shared/app-bridge.ts';
import type { Requests } from '../../shared/requests.ts';
import type { SessionCommand } from '../../shared/types.ts';
import { log, logs } from './log.ts';
import { MOCK_LABELS, mockSessionStatuses, mockSources, sampleSession, SOURCE_LOGOS } from './samples/workspace.ts';

/**
 * Each key is optional, so the table may leave requests out, but an answer that is present must
 * fit the type of its request's channel.
 */
type Answers = { [Member in keyof typeof REQUEST_MEMBERS]?: Requests[(typeof REQUEST_MEMBERS)[Member][0]] };

/**
 * The commands that the mock bridge confirms without doing anything. The page itself shows the effect of these
 * commands.
 */
const ACCEPTED_COMMANDS = new Set<SessionCommand['type']>([
  'flag',
  'unflag',
  'archive',
  'unarchive',
  'markUnread',
  'setSessionStatus',
  'setLabels',
  'setSources',
  'setPermissionMode',
  'setThinkingLevel',
  'updateWorkingDirectory',
]);

const answers: Answers = {
  isDebugMode: () => true,
  getAutoCapitalisation: () => false,
  getSendMessageKey: () => 'enter',
  getSpellCheck: () => true,
  listLlmConnectionsWithStatus: () => [],
  readPreferences: () => ({ content: '{}', exists: false, path: '/mock/preferences.json' }),
  writePreferences: (content) => logged({ success: true }, 'writePreferences called:', content),
  openFileDialog: () => logged([], 'openFileDialog called'),
  openFolderDialog: () => logged(null, 'openFolderDialog called'),
  readFileAttachment: (path) => logged(null, 'readFileAttachment called:', path),
  generateThumbnail: () => logged(null, 'generateThumbnail called'),
  getPendingPlanExecution: (sessionId) => logged(null, 'getPendingPlanExecution called:', sessionId),
  getTaskOutput(taskId) {
    log('getTaskOutput called:', taskId);
    return `Output for task ${taskId}:\n\nThis is a mock output in the playground.\nIn the real app, this would show the actual task output.`;
  },
  openFile(path) {
    log('openFile called:', path);
    alert(`Would open file in system editor:\n${path}`);
  },
  openUrl: logs('Open URL:'),

  getColorTheme: () => 'default',
  getAppTheme: () => null,
  broadcastThemePreferences: () => {},

  getDocsUrl: () => 'https://docs.example.com',
  canShare: () => true,
  getHomeDir: () => '/Users/demo',
  getGitBranch: () => 'main',
  searchFiles: () => [],
  getSources: () => mockSources,
  getSkills: () => [],
  listLabels: () => MOCK_LABELS,
  listStatuses: () => mockSessionStatuses,
  getWorkspaceSettings: () => ({}),
  readWorkspaceImage: () => null,
  getLogoUrl: (_serviceUrl, slug = '') => SOURCE_LOGOS[slug] ?? null,

  setDraft: () => {},
  getDraftAttachments: () => [],
  addDraftAttachment: () => {},
  removeDraftAttachment: () => {},
  setTyping: () => {},
  createSession: (workspaceId) => sampleSession(`mock-session-${Date.now()}`, { workspaceId }),
  sendMessage(sessionId, message) {
    log('Send message to session:', sessionId, message);
    // Ends the waiting state of the session. In the application, the events of an agent's turn do this, but the
    // playground has no agent.
    updateSessionById(sessionId, ({ messages }) => ({
      isProcessing: false,
      messages: messages.map((each) => ({ ...each, isPending: false })),
    }));
    // Returned after the session's waiting state has been cleared, so a caller that continues from
    // here finds isProcessing already false.
    return { started: true };
  },
  sessionCommand(sessionId, command) {
    // refuse throws, so a command outside the set never reaches the log line below and the
    // caller's request fails.
    if (!ACCEPTED_COMMANDS.has(command.type)) refuse(command.type);
    log('Session command:', sessionId, command);
  },
  killShell: (_sessionId, shellId) => logged({ success: true }, 'Kill task:', shellId),
  // Does not log the typed values, because somebody may try the form with a real key.
  respondToCredential: (sessionId, requestId, { cancelled }) =>
    logged(true, 'Credential response:', { sessionId, requestId, cancelled }),
};

/**
 * Reverses REQUEST_MEMBERS, which lists the channel first in each member's entry, because calls
 * arrive by channel while the answers are kept by member name.
 */
const members = new Map<string, string>(Object.entries(REQUEST_MEMBERS).map(([name, [channel]]) => [channel, name]));

/** A bridge for pages without a main process. A request fails if `answers` has no answer for it. No event is ever sent. */
export const mockAppBridge = createAppBridge({
  // Being async, this turns an exception from refuse or from an answer into a rejected promise,
  // and wraps plain answers in a promise.
  async call(channel, ...args) {
    // A channel that no member uses keeps its own name, so the error message can still say what
    // was requested.
    const member = members.get(channel) ?? channel;
    const answer: unknown = Reflect.get(answers, member);
    return typeof answer === 'function' ? answer(...args) : refuse(member);
  },
  tell: (_channel, ...values) => log('debugLog called:', ...values),
  // Subscribing returns a function that does nothing, so callers can unsubscribe as usual.
  hear: () => () => {},
  beforeEnd: () => () => {},
  versions: { runtime: 'none', engine: 'none', shell: 'none' },
});

export function ensureMockAppBridge(): void {
  // An existing bridge is kept, which also makes repeated calls harmless. The property defined
  // below is read-only, so it cannot be replaced by assignment later.
  if (window.appBridge) return;
  Object.defineProperty(window, 'appBridge', { value: mockAppBridge });
  log('Injected the mock bridge');
}

function logged<Answer>(answer: Answer, line: string, ...values: unknown[]): Answer {
  log(line, ...values);
  return answer;
}

/**
 * The return type never lets this stand as a branch of an expression, as in call.
 */
function refuse(request: string): never {
  log('Refused:', request);
  throw new Error(`The playground has no main process to answer ${request}.`);
}
