/*
 * Describes the chat components for the playground as a list of entries, each joining a component
 * with its controls, named variants and sample data. Entries pass through defineEntry, which
 * checks them against the component's props and then gives them one general type. Two helpers
 * shorten the repetitive parts: badges builds variants for the option badges, and turnCard builds
 * whole entries for turns. Values that a control can edit, such as flags, numbers and choices, go
 * under props, while lists and callbacks come from mockData or a variant.
 */
import { TurnCard } from '@zorva-agent/ui/chat/turn-card.tsx';
import type { ActivityItem } from '@zorva-agent/ui/tools/activity.ts';
import { EmptyStateHint, getHintCount, getHintTemplate } from '@/components/chat/empty-state-hint.tsx';
import { SetupAuthBanner } from '@/components/chat/setup-auth-banner.tsx';
import { AttachmentPreview } from '@/components/input/attachment-preview.tsx';
import { InputContainer } from '@/components/input/input-container.tsx';
import type { Message, PermissionMode } from '../../../shared/types.ts';
import { ChatFrame } from '../demos/chat-frame.tsx';
import { ActiveTasksBarContext, OptionBadges, PermissionInputToggle } from '../demos/option-badges.tsx';
import { logs } from '../log.ts';
import {
  longRunningTasks,
  mockAttachmentCallbacks,
  sampleBackgroundTasks,
  sampleCodeAttachment as code,
  sampleComposerProps,
  sampleImageAttachment as image,
  samplePdfAttachment as pdf,
  singleBackgroundTask,
} from '../samples/composer.ts';
import {
  deepNestedActivities,
  flatActivities,
  multipleNestedTasks,
  nestedActivitiesCompleted,
  nestedActivitiesInProgress,
} from '../samples/nested-activities.ts';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, number, select, text, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Writes all three props into each variant, even those left at their defaults, so a variant states
 * its full combination. For example, badges('Permission Mode (Safe)', 'safe') gives the mode
 * 'safe', an empty task list and ultrathinkEnabled false. Without the explicit empty list, such a
 * variant would say nothing about tasks, although the entry's mockData supplies some.
 */
function badges(name: string, permissionMode: PermissionMode, tasks: Message[] = [], ultrathinkEnabled = false) {
  return { name, props: { permissionMode, tasks, ultrathinkEnabled } };
}

/** Defines an entry that shows a turn. Without an answer, the turn is shown as still running. */
function turnCard(turn: {
  /**
   * Serves both as the id of the entry and as the turnId of the card, so it has to differ from the
   * ids of the other entries in the list.
   */
  id: string;
  name: string;
  description: string;
  activities: ActivityItem[];
  answer?: string;
}) {
  // Takes out activities and answer because they belong to the card, not to the entry. defineEntry
  // copies any remaining fields into its result, so leaving them in entry would put them in the
  // registry as well. What stays is the id, name and description.
  const { activities, answer, ...entry } = turn;
  return defineEntry({
    ...entry,
    category: 'Turn Cards',
    component: TurnCard,
    wrapper: PaddedWrapper,
    variants: [{ name: 'Default', props: {} }],
    // The answer alone decides the state of the turn. With one, the response holds the finished
    // text, isStreaming is false and isComplete is true. Without one, as in
    // 'turn-card-nested-progress', the response is undefined and the two flags swap. An empty
    // answer counts as none. Deriving both flags from the same value keeps them from contradicting
    // each other.
    mockData: () => ({
      turnId: entry.id,
      activities,
      defaultExpanded: true,
      response: answer ? { text: answer, isStreaming: false } : undefined,
      isStreaming: !answer,
      isComplete: Boolean(answer),
    }),
  });
}

/**
 * The list is built once, when the module loads, so getHintCount and getHintTemplate must work at
 * import time. The hint variants are generated from them: index 0 becomes 'Hint 1', described by
 * the first 50 characters of its template. The bounds of the hintIndex control are literals, so a
 * change in the number of hints reaches the variants by itself but the control only by an edit.
 */
export const chatComponents: ComponentEntry[] = [
  defineEntry({
    id: 'empty-state-hint',
    name: 'EmptyStateHint',
    category: 'Chat',
    description:
      'Rotating workflow suggestions for empty chat state with inline entity badges (sources, files, folders, skills)',
    component: EmptyStateHint,
    props: {
      hintIndex: number(0, 'Specific hint to display (0-14). Leave empty for random.', { min: 0, max: 14, step: 1 }),
    },
    variants: Array.from({ length: getHintCount() }, (_, hintIndex) => ({
      name: `Hint ${hintIndex + 1}`,
      description: `${getHintTemplate(hintIndex).slice(0, 50)}...`,
      props: { hintIndex },
    })),
  }),
  defineEntry({
    id: 'attachment-preview',
    name: 'AttachmentPreview',
    category: 'Chat',
    description: 'ChatGPT-style attachment preview strip showing attached files as bubbles above textarea',
    component: AttachmentPreview,
    props: {
      disabled: toggle(false, 'Disable remove buttons'),
      loadingCount: number(0, 'Number of loading placeholders to show', { min: 0, max: 5, step: 1 }),
    },
    variants: [
      { name: 'Empty', props: { attachments: [] }, isEmpty: true },
      { name: 'With Images', props: { attachments: [image, image] } },
      { name: 'With Documents', props: { attachments: [pdf, code] } },
      { name: 'Mixed', props: { attachments: [image, pdf, code] } },
      { name: 'Loading', props: { attachments: [], loadingCount: 3 } },
      { name: 'Disabled', props: { attachments: [image, pdf], disabled: true } },
    ],
    // Attachments have no control, so a list comes from here or from a variant. The callbacks are
    // spread last and would win over a key of the same name. The 'Loading' variant has an empty
    // list too, but asks for three placeholders, so unlike 'Empty' it is not marked isEmpty.
    mockData: () => ({ attachments: [image, pdf], ...mockAttachmentCallbacks }),
  }),
  defineEntry({
    id: 'setup-auth-banner',
    name: 'SetupAuthBanner',
    category: 'Chat',
    description: 'Shows when an agent needs activation or authentication',
    component: SetupAuthBanner,
    wrapper: PaddedWrapper,
    props: {
      state: select('mcp_auth', 'Banner state', {
        hidden: 'Hidden',
        mcp_auth: 'MCP Auth',
        api_auth: 'API Auth',
        error: 'Error',
      }),
      reason: text('', 'Custom reason message', 'Optional custom reason'),
    },
    variants: [
      { name: 'MCP Auth', props: { state: 'mcp_auth' } },
      { name: 'API Auth', props: { state: 'api_auth' } },
      {
        name: 'Custom Reason',
        // Uses a larger variant, because the one-line banner has no room for a reason.
        props: {
          state: 'api_auth',
          variant: 'inputAreaCover',
          reason: 'Your OAuth token has expired. Please re-authenticate to continue.',
        },
      },
      { name: 'Error', props: { state: 'error' } },
      { name: 'Hidden', props: { state: 'hidden' }, isEmpty: true },
    ],
    // The line has no colon at its end, so logs writes just this text and drops whatever the
    // banner passes to the callback. Ending it with a colon would log the arguments too.
    mockData: () => ({ onAction: logs('Setup/Auth action clicked') }),
  }),
  defineEntry({
    id: 'active-option-badges',
    name: 'ActiveOptionBadges',
    category: 'Chat',
    description:
      'Shows active options (ultrathink, permission mode) and background tasks as badge pills above chat input',
    component: OptionBadges,
    wrapper: PaddedWrapper,
    props: {
      ultrathinkEnabled: toggle(false, 'Show ultrathink badge'),
      permissionMode: select('ask', 'Current permission mode', {
        safe: 'Safe Mode',
        ask: 'Ask Permission',
        'allow-all': 'Allow All',
      }),
    },
    variants: [
      badges('Ultrathink Only', 'ask', [], true),
      badges('Permission Mode (Ask)', 'ask'),
      badges('Permission Mode (Safe)', 'safe'),
      badges('Permission Mode (Allow All)', 'allow-all'),
      badges('Single Task', 'ask', singleBackgroundTask),
      badges('Multiple Tasks', 'ask', sampleBackgroundTasks),
      badges('Long Running Tasks', 'ask', longRunningTasks),
      badges('All Active (Everything)', 'ask', sampleBackgroundTasks, true),
      badges('Tasks in Safe Mode', 'safe', sampleBackgroundTasks),
    ],
    // Supplies just the tasks, because the other two props have controls with defaults:
    // ultrathinkEnabled false and permissionMode 'ask'. A list of messages fits none of the
    // control types used here. The variants above carry their own tasks through badges, including
    // an empty list where no task is wanted.
    mockData: () => ({ tasks: sampleBackgroundTasks }),
  }),
  defineEntry({
    id: 'permission-input-toggle',
    name: 'Permission ↔ Input Toggle',
    category: 'Chat',
    description:
      'Interactive test for animating between Permission Banner and Input View. Click buttons to toggle states and inspect animations.',
    component: PermissionInputToggle,
    props: {
      useLongCommand: toggle(false, 'Use a very long multi-line command'),
      autoToggle: toggle(false, 'Automatically toggle between states'),
      autoToggleInterval: number(3000, 'Auto-toggle interval in milliseconds', { min: 1000, max: 10_000, step: 500 }),
    },
    variants: [
      { name: 'Short Command', props: { useLongCommand: false } },
      { name: 'Long Command (10+ lines)', props: { useLongCommand: true } },
      { name: 'Auto Toggle', props: { autoToggle: true, autoToggleInterval: 2000 } },
    ],
  }),
  turnCard({
    id: 'turn-card-flat',
    name: 'TurnCard (Flat Tools)',
    description: 'TurnCard with flat tool hierarchy - no nesting, all tools at root level',
    activities: flatActivities,
    answer: 'I found the pattern across the codebase and made the necessary edits.',
  }),
  turnCard({
    id: 'turn-card-nested-complete',
    name: 'TurnCard (Nested - Complete)',
    description: 'TurnCard showing Task subagent with completed child tools - vertical line tree view',
    activities: nestedActivitiesCompleted,
    answer:
      'The exploration is complete. I found 24 components with 156 exported functions. The code base follows a modular pattern.',
  }),
  turnCard({
    id: 'turn-card-nested-progress',
    name: 'TurnCard (Nested - In Progress)',
    description: 'TurnCard showing Task subagent with child tools still running',
    activities: nestedActivitiesInProgress,
  }),
  turnCard({
    id: 'turn-card-multi-task',
    name: 'TurnCard (Multiple Tasks)',
    description: 'TurnCard showing multiple sequential Task subagents, each with their own child tools',
    activities: multipleNestedTasks,
    answer:
      'Analysis and fixes complete. I found 23 TODO/FIXME issues, removed deprecated code, and created a modern replacement component.',
  }),
  turnCard({
    id: 'turn-card-deep-nested',
    name: 'TurnCard (Deep Nesting)',
    description: 'TurnCard showing 2+ levels of nesting - Task containing another Task with tools',
    activities: deepNestedActivities,
    answer:
      'Authentication refactoring complete. I implemented OAuth with PKCE, created a callback handler, and all tests pass.',
  }),
  defineEntry({
    id: 'active-tasks-bar-context',
    name: 'Active Tasks & Badges',
    category: 'Chat',
    description:
      'Integrated display of option badges (ultrathink, permission mode) and background tasks in a horizontally scrollable row. Shows full chat context with messages above and input below.',
    component: ActiveTasksBarContext,
    layout: 'full',
    variants: [
      { name: 'With Multiple Tasks', props: { tasks: sampleBackgroundTasks } },
      { name: 'With Single Task', props: { tasks: singleBackgroundTask } },
      { name: 'With Long Running Tasks', props: { tasks: longRunningTasks } },
      { name: 'Empty (Hidden)', props: { tasks: [] } },
    ],
    // This entry defines no controls, so defineEntry gives it an empty control list, and the tasks
    // can be changed only by choosing a variant. The sample list is the same one that the 'With
    // Multiple Tasks' variant uses.
    mockData: () => ({ tasks: sampleBackgroundTasks }),
  }),
  defineEntry({
    id: 'input-container',
    name: 'InputContainer',
    category: 'Chat Inputs',
    description:
      'Full-featured chat input with attachments, model selector, slash commands, permission mode, sources, and working directory',
    component: InputContainer,
    wrapper: ChatFrame,
    layout: 'full',
    props: {
      disabled: toggle(false, 'Disable all inputs'),
      isProcessing: toggle(false, 'Show processing state (disables send, shows stop)'),
      placeholder: text(sampleComposerProps.placeholder, 'Textarea placeholder text', 'Message...'),
      currentModel: select('claude-sonnet-4-5-20250929', 'Current selected model', {
        'claude-sonnet-4-5-20250929': 'Sonnet 4.5',
        'claude-opus-4-6': 'Opus 4.6',
        'claude-3-5-haiku-20241022': 'Haiku 3.5',
      }),
      permissionMode: select('ask', 'Permission mode badge', {
        safe: 'Safe (read-only)',
        ask: 'Ask (prompt)',
        'allow-all': 'Allow All',
      }),
      ultrathinkEnabled: toggle(false, 'Show ultrathink toggle'),
      workingDirectory: text(sampleComposerProps.workingDirectory, 'Current working directory', '/path/to/project'),
    },
    variants: [
      { name: 'Default', description: 'Normal state', props: {} },
      { name: 'Processing', description: 'While agent is processing', props: { isProcessing: true } },
      { name: 'Safe Mode', description: 'Read-only permission mode', props: { permissionMode: 'safe' } },
      { name: 'Ultrathink', description: 'With ultrathink enabled', props: { ultrathinkEnabled: true } },
      { name: 'Disabled', description: 'Fully disabled', props: { disabled: true } },
    ],
    // The placeholder and workingDirectory controls take their defaults from the same
    // sampleComposerProps that are spread here, so the panel and the sample data start with equal
    // values. A change to one of these belongs in the sample, not in the control. The draftId
    // comes after the spread, so it holds even if the sample props contain one.
    mockData: () => ({ ...sampleComposerProps, draftId: 'input-container' }),
  }),
];
