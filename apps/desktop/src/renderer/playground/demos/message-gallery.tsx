/*
 * Lays out the kinds of chat message on one page, so that their looks can be compared side by
 * side. The samples are module constants: the turns and auth cards sit in records whose keys are
 * the headings, and the gallery maps over them to draw one entry per key. Turn samples are
 * composed from shared activities and two base states, complete and running. The gallery keeps no
 * state of its own.
 */
import { SystemMessage } from '@zorva-agent/ui/chat/system-message.tsx';
import { TurnCard, type TurnCardProps } from '@zorva-agent/ui/chat/turn-card.tsx';
import { UserMessageBubble } from '@zorva-agent/ui/chat/user-message-bubble.tsx';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { secondsAgo, toolActivity } from '../samples/activities.ts';
import { SESSION_ID } from '../samples/workspace.ts';
import { mockPlatformActions } from '../wrappers.tsx';
import { AuthCard, type AuthCardProps, KEY_REFUSED, SAMPLE_EMAIL, TOKEN_PAGE } from './auth-card.tsx';
import { AssistantMessage, CompactionDivider, StatusMessage } from './message-parts.tsx';
import { ProcessingIndicator } from './processing-indicator.tsx';

const SHORT_ANSWER =
  'I found the authentication handlers in `src/auth/`. The main handler is `AuthHandler` which manages OAuth flows and token validation.';

/**
 * Covers bold text, a numbered list, inline code and a fenced block in one message. The backticks
 * are escaped because the text is itself a template literal; a bare one would end it.
 */
const LONG_ANSWER = `Three steps set up **authentication**:

1. Check \`auth.config.ts\`
2. Update the environment variables
3. Restart the server

\`\`\`typescript
export const config = {
  apiKey: process.env.API_KEY,
  secret: process.env.API_SECRET,
};
\`\`\``;

/**
 * The two searches and the read are shared values: the first search appears in both the complete
 * and the streaming turn.
 */
const search = toolActivity(
  'tool-1',
  5,
  'Grep',
  { pattern: 'AuthHandler', path: 'src/' },
  { intent: 'Searching for authentication handlers' },
);
const read = toolActivity('tool-2', 4, 'Read', { file_path: '/src/auth/index.ts' });
/**
 * Its intent is read again below as the intent of the whole turn, so the two texts can't drift
 * apart.
 */
const runningSearch = toolActivity(
  'tool-running-1',
  1,
  'Grep',
  { pattern: 'handleError', path: 'src/' },
  { status: 'running', intent: 'Finding error handling patterns' },
);

/**
 * Base for finished turns. Both the turn and its response carry an isStreaming flag, and here both
 * must be false.
 */
const complete = { isStreaming: false, isComplete: true, response: { text: SHORT_ANSWER, isStreaming: false } };
/**
 * Has no response, which suits a turn whose tool is still at work. The streaming sample adds its
 * own response with isStreaming set to true.
 */
const running = { isStreaming: true, isComplete: false };

/**
 * Each key serves as the section title and as the React key, so keys must be unique. The base
 * state is spread first, which lets an entry add to it or replace parts of it. The start time of
 * the streaming response is computed when the module loads, not when the gallery opens, so it
 * grows older while the page stays loaded.
 */
const TURNS: Record<string, TurnCardProps> = {
  'Complete Turn': {
    ...complete,
    turnId: 'turn-1',
    activities: [search, read],
    intent: 'Analyzing authentication system',
  },
  'Streaming Response': {
    ...running,
    turnId: 'turn-2',
    activities: [search],
    response: {
      text: "I'm analyzing the codebase and looking for patterns that match your query. Let me check a few more files...",
      isStreaming: true,
      streamStartTime: secondsAgo(0.5),
    },
  },
  'Tool Running': { ...running, turnId: 'turn-3', activities: [runningSearch], intent: runningSearch.intent },
  'Response Only (No Tools)': { ...complete, turnId: 'turn-4', activities: [] },
};

/**
 * Covers the pending state for each auth type used here, then one completed, one cancelled and one
 * failed card. Fields go with the state or the mode: labels rename the two basic auth inputs,
 * email belongs to the completed card and error to the failed one. Cards appear in the order
 * written, since string keys like these keep their insertion order.
 */
const AUTH_CARDS: Record<string, AuthCardProps> = {
  'Credential Request (pending)': {
    authType: 'credential',
    authStatus: 'pending',
    sourceName: 'GitHub',
    mode: 'bearer',
    description: 'Enter your GitHub personal access token to connect.',
    hint: `Generate a token at ${TOKEN_PAGE}`,
  },
  'Basic Auth (pending)': {
    authType: 'credential',
    authStatus: 'pending',
    sourceName: 'Jira',
    mode: 'basic',
    labels: { username: 'Email', password: 'API Token' },
    description: 'Connect to your Atlassian account.',
  },
  'OAuth Request (pending)': { authType: 'oauth', authStatus: 'pending', sourceName: 'Linear' },
  'Google OAuth (pending)': { authType: 'oauth-google', authStatus: 'pending', sourceName: 'Gmail' },
  'Auth Completed': { authType: 'oauth-google', authStatus: 'completed', sourceName: 'Gmail', email: SAMPLE_EMAIL },
  'Auth Cancelled': { authType: 'oauth', authStatus: 'cancelled', sourceName: 'Slack' },
  'Auth Failed': { authType: 'credential', authStatus: 'failed', sourceName: 'Sentry', error: KEY_REFUSED },
};

/**
 * Mixes fixed sections with mapped ones. To show another turn or auth card, add an entry to its
 * record; the markup needs no change.
 */
export function MessageGallery() {
  // On a turn card, mockPlatformActions is spread last, so its actions win over any of the same
  // name in the sample.
  return (
    <div className="mx-auto max-w-[960px] space-y-8 p-8">
      <Section title="Status & Dividers" isTinted>
        <StatusMessage content="Compacting conversation..." />
        <CompactionDivider />
        <StatusMessage content="Connecting to server..." />
      </Section>
      <Section title="Processing States" isTinted>
        <ProcessingIndicator />
      </Section>
      <Section title="User Messages">
        <UserMessageBubble content="How do I authenticate with the API?" />
        <UserMessageBubble content="Can you search for all files that contain 'handleError' and show me how they work?" />
      </Section>
      <Section title="Assistant Messages">
        <AssistantMessage content={SHORT_ANSWER} />
        <AssistantMessage content={LONG_ANSWER} />
      </Section>
      <Section title="SystemMessage (Shared)" isTinted>
        <SystemMessage type="system" content="This is a system message." />
        <SystemMessage type="info" content="This is an info message." />
        <SystemMessage type="warning" content="This is a warning message." />
        <SystemMessage type="error" content="This is an error message." />
      </Section>
      {Object.entries(TURNS).map(([title, turn]) => (
        <Section key={title} title={`TurnCard - ${title}`}>
          <TurnCard sessionId={SESSION_ID} {...turn} {...mockPlatformActions} />
        </Section>
      ))}
      <Section title="Auth Request Cards">
        {Object.entries(AUTH_CARDS).map(([title, card]) => (
          <div key={title} className="max-w-4/5 pb-2">
            <h4 className="mb-2 text-xs text-muted-foreground">{title}</h4>
            <AuthCard {...card} />
          </div>
        ))}
      </Section>
    </div>
  );
}

/**
 * Groups samples under a heading. Without isTinted, cn receives undefined for the second class
 * list and leaves it out, so the content gets spacing but no background or padding.
 */
function Section({ title, isTinted, children }: { title: string; isTinted?: boolean; children: ReactNode }) {
  return (
    <section>
      <h3 className="mb-3 text-sm font-semibold">{title}</h3>
      <div className={cn('space-y-3', isTinted && 'rounded-[8px] bg-foreground/2 p-3')}>{children}</div>
    </section>
  );
}
