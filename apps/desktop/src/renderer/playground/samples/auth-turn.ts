/*
 * Supplies the parts of an agent's turn about sign-in code: tool calls, remarks between them,
 * answers in several states, and task lists. The parts are created once, when the module loads,
 * and a preview picks the ones it needs. Their ages are chosen so that remarks and calls
 * interleave when sorted by time. Two functions instead compute lists of a requested length, for
 * which the ids, ages and texts follow from the index.
 */
import type { ActivityItem, ResponseContent, TodoItem } from '@zorva-agent/ui/chat/turn-utils.ts';
import { secondsAgo, toolActivity } from './activities.ts';
import authAnswer from './texts/auth-answer.md?raw';

const read = (id: string, age: number, path: string, more?: Partial<ActivityItem>) =>
  toolActivity(id, age, 'Read', { file_path: path }, more);

/**
 * A remark has no tool fields. Its status is completed unless the caller passes another one, as
 * `arriving` does for a remark whose text is still to come.
 */
function remark(id: string, age: number, content: string, status: ActivityItem['status'] = 'completed'): ActivityItem {
  return { id, type: 'intermediate', status, content, depth: 0, timestamp: secondsAgo(age) };
}

/**
 * The ages give the order: search (5), readIndex (4), readOAuth (3), test (2). readConfig and
 * readUtils share the age 4 with readIndex, so the three count as simultaneous. A status given in
 * the last argument replaces the default "completed", because toolActivity spreads that argument
 * last.
 */
export const steps = {
  search: toolActivity(
    'tool-1',
    5,
    'Grep',
    { pattern: 'AuthHandler', path: 'src/' },
    { intent: 'Searching for authentication handlers' },
  ),
  readIndex: read('tool-2', 4, '/src/auth/index.ts'),
  readOAuth: read('tool-3', 3, '/src/auth/oauth.ts'),
  test: toolActivity(
    'tool-4',
    2,
    'Bash',
    { command: 'npm test', description: 'Running tests' },
    { intent: 'Running the test suite' },
  ),
  readConfig: read('tool-5', 4, '/src/config.ts'),
  readUtils: read('tool-6', 4, '/src/utils.ts'),
  searching: toolActivity(
    'tool-running-1',
    1,
    'Grep',
    { pattern: 'handleError', path: 'src/' },
    { status: 'running', intent: 'Finding error handling patterns' },
  ),
  reading: read('tool-running-2', 0.5, '/src/lib/errors.ts', { status: 'running' }),
  failed: toolActivity(
    'tool-error-1',
    1,
    'Bash',
    { command: 'npm run deploy' },
    { status: 'error', error: 'Permission denied' },
  ),
  pending: toolActivity('tool-pending-1', 0, 'Write', { file_path: '/src/auth/new-handler.ts' }, { status: 'pending' }),
};

/**
 * The ages lie between those of the steps: 6 comes before the search at 5, 4.5 before readIndex at
 * 4, 3.5 before readOAuth at 3, and 2.5 before the test at 2. Changing an age here or there can
 * reorder the turn.
 */
export const remarks = {
  beforeSearch: remark('intermediate-1', 6, "I'll look for the authentication handlers first."),
  beforeIndex: remark('intermediate-2', 4.5, 'There are a few matches. Next I read the main auth file.'),
  beforeOAuth: remark('intermediate-3', 3.5, 'It uses OAuth 2.0. Now for how it handles tokens.'),
  beforeTest: remark('intermediate-running', 2.5, 'Let me see whether the tests pass.'),
  arriving: remark('intermediate-streaming', 0, '', 'running'),
};

export const responses = {
  short: {
    text: 'The authentication code is in `src/auth/`. Every sign-in goes through `AuthHandler`, which asks for a token and opens the session.',
    isStreaming: false,
  },
  long: { text: authAnswer, isStreaming: false },
  // The card shows a streaming answer only some time after it has begun. This one began three seconds ago, so that the
  // card shows it immediately.
  streaming: { text: 'The handlers that I found are all', isStreaming: true, streamStartTime: secondsAgo(3) },
  awaited: { text: '', isStreaming: true, streamStartTime: secondsAgo(0) },
} satisfies Record<string, ResponseContent>;

const TASKS = [
  ['Read the sign-in flow', 'Reading the sign-in flow'],
  ['Implement token refresh logic', 'Implementing token refresh'],
  ['Handle expired sessions', 'Handling expired sessions'],
  ['Write the tests', 'Writing the tests'],
  ['Add PKCE', 'Adding PKCE'],
  ['Limit sign-in attempts', 'Limiting sign-in attempts'],
  ['Keep an audit log', 'Adding the audit log'],
  ['Rotate the storage key', 'Rotating the storage key'],
  ['Migrate stored tokens', 'Migrating stored tokens'],
  ['Update the guide', 'Updating the guide'],
  ['Try it on staging', 'Trying it on staging'],
  ['Open a pull request', 'Opening a pull request'],
] as const;

/** Returns `count` tasks. The task at the index `current` is in progress, and all tasks before it are completed. */
export function todosAt(current: number, count: number): TodoItem[] {
  return TASKS.slice(0, count).map(([content, activeForm], index) => {
    // With current 2 and count 4, the statuses are completed, completed, in_progress, pending. A
    // current of -1 leaves all tasks pending, and a current equal to count completes them all.
    const later = index === current ? 'in_progress' : 'pending';
    return { content, activeForm, status: index < current ? 'completed' : later };
  });
}

const COMMENTARY = [
  'Let me check this file.',
  'The same pattern shows up elsewhere.',
  'Here is a match.',
  'I want to verify that.',
  'Now for the edge cases.',
  'This part looks sound.',
  'One more caller to look at.',
  'That explains the failure.',
];

/** Returns the activities of a long turn. Every third one is a comment by the agent. */
export function generateManyActivities(count: number): ActivityItem[] {
  // Ids come from the index, so tool-1 and others also occur in `steps`; keep the two sets out of
  // the same list.
  return Array.from({ length: count }, (_, index) => {
    // Activities are a tenth of a second apart, oldest first: with a count of 50 the first has the
    // age 5 and the last 0.1.
    const age = (count - index) / 10;
    // Index 0 is excluded so that the turn begins with a tool call. Indexes 3, 6 and 9 take the
    // comments 3, 6 and 1; as 3 and 8 have no common factor, all eight comments appear before one
    // repeats.
    if (index > 0 && index % 3 === 0)
      return remark(`intermediate-${index}`, age, COMMENTARY[index % COMMENTARY.length] ?? '');
    const tool = (name: string, input: Record<string, string>) => toolActivity(`tool-${index}`, age, name, input);
    // Multiples of 3 above 0 have already returned. Case 0 is therefore reached just for index 0,
    // remainder 3 does not occur, and the default case handles remainder 5.
    switch (index % 6) {
      case 0:
        return tool('Read', { file_path: `/src/components/Component${index}.tsx` });
      case 1:
        return tool('Grep', { pattern: `pattern${index}`, path: 'src/' });
      case 2:
        return tool('Glob', { pattern: `**/*${index}*.ts` });
      case 4:
        return tool('Write', { file_path: `/src/utils/util${index}.ts` });
      default:
        return tool('Edit', { file_path: `/src/lib/module${index}.ts` });
    }
  });
}
