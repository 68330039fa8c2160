/*
 * Defines the entries for what appears in a conversation: user and assistant messages, status and
 * system lines, the compaction divider, the processing indicator and the authentication card,
 * along with a gallery that shows messages together. User and system messages come from the shared
 * UI package, while the others are rendered by demo components of the playground. Entries whose
 * variants differ only in their text build them with the contents helper; the rest list their
 * props by hand. A variant usually names just the props that depart from the controls' starting
 * values, so changing a starting value can also change what the variants show.
 */
import { SystemMessage } from '@zorva-agent/ui/chat/system-message.tsx';
import { UserMessageBubble } from '@zorva-agent/ui/chat/user-message-bubble.tsx';
import { AuthCard, KEY_REFUSED, SAMPLE_EMAIL, TOKEN_PAGE } from '../demos/auth-card.tsx';
import { MessageGallery } from '../demos/message-gallery.tsx';
import { AssistantMessage, CompactionDivider, StatusMessage } from '../demos/message-parts.tsx';
import { ProcessingIndicator } from '../demos/processing-indicator.tsx';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, number, select, text, textarea, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Used by every entry here through the shorthand property, so the variable's name must stay the
 * same as the field's. It has to match a name in CATEGORIES for the group to be listed.
 */
const category = 'Chat Messages';

/**
 * Makes one variant from each pair of name and text: Short: "Hello!" becomes a variant named Short
 * whose props are content: "Hello!". It suits only components that take their text as content,
 * which is why the divider, with its label, does not use it. The variants keep the order in which
 * the names are written, except that names that are whole numbers would move to the front. As a
 * const it must stand above the array, which calls it while the module loads.
 */
const contents = (texts: Record<string, string>) =>
  Object.entries(texts).map(([name, content]) => ({ name, props: { content } }));

/**
 * Some variants work only as combinations. The static indicators set counting to false together
 * with elapsed, since the number has no effect while the counter runs. System message variants set
 * type and content together, so that the text suits the style. On the authentication card,
 * Credential Pending changes only the hint, because credential, pending and bearer are already the
 * starting values, and Failed likewise remains a credential card. The completed cards show either
 * an email or a workspace, both of which are empty by default.
 */
export const messagesComponents: ComponentEntry[] = [
  defineEntry({
    id: 'message-gallery',
    name: 'Message Gallery',
    category,
    description: 'All message types displayed together for easy design comparison',
    component: MessageGallery,
    layout: 'top',
  }),
  defineEntry({
    id: 'user-message-bubble',
    name: 'UserMessageBubble',
    category,
    description: 'Right-aligned user message bubble (from @zorva-agent/ui)',
    component: UserMessageBubble,
    wrapper: PaddedWrapper,
    props: {
      content: textarea('How do I authenticate with the API?', 'Message text content', {
        placeholder: 'Enter message...',
        rows: 2,
      }),
    },
    variants: contents({
      Short: 'Hello!',
      Medium: 'How do I authenticate with the API?',
      Long: 'Please find every file in this project that contains "handleError". Then explain which patterns of error handling the code base follows, and where.',
    }),
  }),
  defineEntry({
    id: 'assistant-message',
    name: 'AssistantMessage',
    category,
    description: 'Left-aligned assistant response with markdown support',
    component: AssistantMessage,
    wrapper: PaddedWrapper,
    props: {
      content: textarea(
        'I found the authentication handlers in `src/auth/`. The main handler is `AuthHandler` which manages OAuth flows.',
        'Message text content (supports markdown)',
        { placeholder: 'Enter message...', rows: 4 },
      ),
    },
    variants: contents({
      Short: 'The settings are in `src/config.ts`.',
      'With Code': "Here's the code:\n\n```typescript\nconst retries = 3;\n```",
      'With List': '**Steps:**\n1. First step\n2. Second step\n3. Third step',
    }),
  }),
  defineEntry({
    id: 'status-message',
    name: 'StatusMessage',
    category,
    description: 'System status with spinner (compaction, connecting, etc)',
    component: StatusMessage,
    props: { content: text('Compacting conversation...', 'Status message text', 'Status message...') },
    variants: contents({
      Compacting: 'Compacting conversation...',
      Compacted: 'Compacted conversation (was 180000 tokens)',
      Connecting: 'Connecting to server...',
    }),
  }),
  defineEntry({
    id: 'system-message',
    name: 'SystemMessage',
    category,
    description: 'System/info/warning/error message (from @zorva-agent/ui)',
    component: SystemMessage,
    props: {
      content: textarea('This is a system message.', 'Message text content', {
        placeholder: 'Message content...',
        rows: 2,
      }),
      type: select('system', 'Message type determining visual style', {
        system: 'System',
        info: 'Info',
        warning: 'Warning',
        error: 'Error',
      }),
    },
    variants: [
      { name: 'System', props: { type: 'system', content: 'Session restored from 5 minutes ago.' } },
      { name: 'Info', props: { type: 'info', content: 'Agent activated successfully.' } },
      { name: 'Warning', props: { type: 'warning', content: 'Rate limit approaching.' } },
      { name: 'Error', props: { type: 'error', content: 'Connection lost.' } },
    ],
  }),
  defineEntry({
    id: 'compaction-divider',
    name: 'CompactionDivider',
    category,
    description: 'Horizontal rule with centered label shown after context compaction',
    component: CompactionDivider,
    wrapper: PaddedWrapper,
    props: { label: text('Conversation Compacted', 'Label text shown in the center', 'Label...') },
    variants: [
      { name: 'Default', props: { label: 'Conversation Compacted' } },
      { name: 'Custom Label', props: { label: 'Context Reset' } },
    ],
  }),
  defineEntry({
    id: 'processing-indicator',
    name: 'ProcessingIndicator',
    category,
    description: 'Animated processing indicator with cycling messages and elapsed time counter',
    component: ProcessingIndicator,
    props: {
      cycleMs: number(10_000, 'Message cycle interval in milliseconds', { min: 1000, max: 30_000, step: 1000 }),
      counting: toggle(true, 'Whether the elapsed counter auto-increments'),
      elapsed: number(0, 'Initial elapsed time in seconds (only used when counting is false)', {
        min: 0,
        max: 120,
        step: 1,
      }),
    },
    variants: [
      { name: 'Default (10s cycle, counting)', props: {} },
      { name: 'Fast Cycle (3s)', props: { cycleMs: 3000 } },
      { name: 'Static at 5s', props: { counting: false, elapsed: 5 } },
      { name: 'Static at 30s', props: { counting: false, elapsed: 30 } },
    ],
  }),
  defineEntry({
    id: 'auth-request-card',
    name: 'AuthRequestCard',
    category,
    description: 'Inline authentication request card for credentials or OAuth flows',
    component: AuthCard,
    // Limits the card to four fifths of the available width, in place of the PaddedWrapper that
    // several other entries use. The function is created once, together with the entry, so React
    // sees the same component type on every render. Creating it during a render would make React
    // treat it as a new component each time and mount the card again, which would lose anything
    // typed into it.
    wrapper: ({ children }) => <div className="w-4/5">{children}</div>,
    props: {
      authType: select('credential', 'Type of authentication', {
        credential: 'Credential',
        oauth: 'OAuth',
        'oauth-google': 'Google OAuth',
        'oauth-slack': 'Slack OAuth',
        'oauth-microsoft': 'Microsoft OAuth',
      }),
      authStatus: select('pending', 'Current status of the auth request', {
        pending: 'Pending',
        completed: 'Completed',
        cancelled: 'Cancelled',
        failed: 'Failed',
      }),
      sourceName: text('GitHub', 'Name of the source', 'Source name...'),
      mode: select('bearer', 'Credential mode (only for credential type)', {
        bearer: 'Bearer Token',
        basic: 'Basic Auth',
        header: 'Header',
        query: 'Query Param',
      }),
      description: text('Enter your personal access token to connect.', 'Description shown to user', 'Description...'),
      hint: text('', 'Hint about where to find credentials', 'Hint...'),
      error: text('', 'Error message (for failed status)', 'Error message...'),
      email: text('', 'Email (for completed OAuth)', 'Email...'),
      workspace: text('', 'Workspace (for completed OAuth)', 'Workspace...'),
    },
    variants: [
      { name: 'Credential Pending', props: { hint: `Generate at ${TOKEN_PAGE}` } },
      {
        name: 'Basic Auth',
        props: { sourceName: 'Jira', mode: 'basic', description: 'Connect to your Atlassian account.' },
      },
      { name: 'OAuth Pending', props: { authType: 'oauth', sourceName: 'Linear' } },
      { name: 'Google OAuth', props: { authType: 'oauth-google', sourceName: 'Gmail' } },
      {
        name: 'Completed',
        props: { authType: 'oauth-google', authStatus: 'completed', sourceName: 'Gmail', email: SAMPLE_EMAIL },
      },
      {
        name: 'Completed with Workspace',
        props: { authType: 'oauth-slack', authStatus: 'completed', sourceName: 'Slack', workspace: 'Wrenmoor' },
      },
      { name: 'Cancelled', props: { authType: 'oauth', authStatus: 'cancelled', sourceName: 'Slack' } },
      { name: 'Failed', props: { authStatus: 'failed', sourceName: 'Sentry', error: KEY_REFUSED } },
    ],
  }),
];
