/*
 * Defines two playground entries for turn cards: one for fixed states of a turn, one that
 * simulates a streaming response. The states are put together from small parts: lists of
 * activities, which build on one another, and sets of props called traits. `turn` merges them into
 * a variant, so a variant reads as a name, a description, its activities and the traits that
 * apply. The lists and traits are shared between variants and must not be changed in place.
 */
import type { TurnCardProps } from '@zorva-agent/ui/chat/turn-card.tsx';
import { SampleTurnCard, StreamingSimulationTurnCard } from '../demos/turn-cards.tsx';
import { generateManyActivities, remarks, responses, steps, todosAt } from '../samples/auth-turn.ts';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, select, text, toggle } from './define-entry.ts';
import type { ComponentVariant } from './types.ts';

type Traits = Partial<TurnCardProps>;

/**
 * The explicit undefined matters. `Object.assign` copies it, so the variant has a `response` key
 * with no value instead of lacking the key, while the mock data of the first entry holds a short
 * response.
 */
const working: Traits = { response: undefined, isStreaming: true, isComplete: false };
/**
 * Differs from `working` only in `isStreaming`. The turn still counts as incomplete and has no
 * response.
 */
const paused: Traits = { ...working, isStreaming: false };
const short: Traits = { response: responses.short };
const long: Traits = { response: responses.long };
const open: Traits = { defaultExpanded: true };

/**
 * The lists below extend this one, so a step added here also appears in them and in the variants
 * that use them. `three` adds one step and `four` one more, while `twoTested` skips the OAuth step
 * and holds three.
 */
const two = [steps.search, steps.readIndex];
const three = [...two, steps.readOAuth];
const four = [...three, steps.test];
const twoTested = [...two, steps.test];
/**
 * Puts a remark before each tool step, in the order in which they would occur. This gives four
 * activities for two tools, and `threeExplained` has six for three.
 */
const twoExplained = [remarks.beforeSearch, steps.search, remarks.beforeIndex, steps.readIndex];
const threeExplained = [...twoExplained, remarks.beforeOAuth, steps.readOAuth];

/**
 * Makes one variant from its activities and any number of traits. The type of `traits` is what
 * checks the field names, because `Object.assign` with a spread list returns `any`.
 */
function turn(
  name: string,
  description: string,
  activities: TurnCardProps['activities'],
  ...traits: Traits[]
): ComponentVariant<TurnCardProps> {
  // Later traits override earlier ones. In "Streaming Response", `working` first sets the response
  // to undefined, then the last object sets `responses.streaming`, and the streaming flags from
  // `working` remain. With the order reversed, the response would be lost. The merge writes into a
  // new object, so shared traits such as `working` stay unchanged.
  return { name, description, props: Object.assign({ activities }, ...traits) };
}

export const turnCardComponents = [
  defineEntry({
    id: 'turn-card',
    name: 'TurnCard',
    category: 'Turn Cards',
    description: 'Email-like batched display for one assistant turn with activities and response',
    component: SampleTurnCard,
    wrapper: PaddedWrapper,
    layout: 'top',
    props: {
      isStreaming: toggle(false, 'Whether content is still being received'),
      isComplete: toggle(true, 'Whether this turn is fully complete'),
      defaultExpanded: toggle(false, 'Start with activities expanded'),
      intent: text('', 'Primary intent/goal for preview text', 'e.g., Searching for auth handlers...'),
    },
    // Together with the default toggles, this shows a finished, collapsed turn with three steps
    // and a short response, the same activities and response as in "Complete (Short)".
    mockData: () => ({ activities: three, ...short }),
    variants: [
      turn('Initial (Starting)', 'No activities yet, just starting', [], working),
      turn('Single Tool Running', 'One tool currently executing', [steps.searching], working, {
        intent: 'Finding error handling patterns',
      }),
      turn(
        'Multiple Tools Running',
        'Several tools executing in parallel',
        [steps.search, steps.reading, steps.pending],
        working,
      ),
      turn('Tools Completed (Collapsed)', 'Multiple tools finished, collapsed by default', three, paused),
      turn('Streaming Response', 'Tools done, response is streaming', two, working, { response: responses.streaming }),
      turn('Waiting for Response', 'Tools done, waiting for response to start', two, working, {
        response: responses.awaited,
      }),
      turn('Complete (Short)', 'Finished turn with brief response', three, short),
      turn('Complete (Long)', 'Finished turn with detailed response', four, long, {
        intent: 'Analyzing authentication system',
      }),
      turn('Error State', 'A tool failed during execution', [...two, steps.failed], paused, open),
      turn('Response Only', 'Direct response without tool usage', [], short),
      turn(
        'Many Tools (5+)',
        'Large number of completed tools',
        [...two, steps.readConfig, steps.readUtils, steps.readOAuth, steps.test],
        short,
      ),
      turn(
        'Extreme: 75 Steps',
        'Stress test with 75 activities - tests scrolling, animation limits, and performance',
        generateManyActivities(75),
        long,
        open,
        { intent: 'Comprehensive codebase analysis' },
      ),
      turn('Expanded (Default)', 'Activities shown expanded initially', three, short, open),
      turn(
        'Mixed: Tools + Commentary',
        'Tools interleaved with LLM intermediate messages',
        threeExplained,
        short,
        open,
      ),
      turn(
        'Mixed: In Progress',
        'Tool running after intermediate message',
        [...twoExplained, remarks.beforeTest, steps.reading],
        working,
      ),
      turn(
        'Mixed: Long Chain',
        'Extended conversation with multiple tool/message pairs',
        [...threeExplained, remarks.beforeTest, steps.test],
        long,
        open,
      ),
      turn('Mixed: Thinking Start', 'LLM thinking before first tool call', [remarks.beforeSearch], working),
      turn(
        'Mixed: Currently Thinking',
        'LLM is streaming an intermediate message',
        [...twoExplained, remarks.arriving],
        working,
        open,
      ),
      turn(
        'Todo: Just Started',
        'TodoWrite with all items pending - just created the plan',
        [steps.search],
        paused,
        open,
        { todos: todosAt(-1, 4) },
      ),
      turn('Todo: In Progress', 'TodoWrite with one item in progress', two, working, open, { todos: todosAt(1, 4) }),
      turn('Todo: Mixed Progress', 'TodoWrite with mixed completed/in_progress/pending items', twoTested, short, open, {
        todos: todosAt(1, 5),
      }),
      turn('Todo: Almost Done', 'TodoWrite with most items completed, one in progress', two, working, open, {
        todos: todosAt(3, 4),
      }),
      turn('Todo: All Completed', 'TodoWrite with all items done - task complete', twoTested, long, open, {
        todos: todosAt(4, 4),
      }),
      turn('Todo: Long List (12 items)', 'TodoWrite stress test with many items', two, short, open, {
        todos: todosAt(5, 12),
      }),
      turn('Todo: Standalone', 'TodoWrite without activities or response - planning phase only', [], paused, open, {
        todos: todosAt(1, 5),
      }),
    ],
  }),
  defineEntry({
    id: 'turn-card-streaming-sim',
    name: 'TurnCard (Streaming Sim)',
    category: 'Turn Cards',
    description: 'Live simulation of document-style streaming preview with batched fade-in updates',
    component: StreamingSimulationTurnCard,
    wrapper: PaddedWrapper,
    layout: 'top',
    props: {
      simulationSpeed: select('normal', 'How fast to simulate streaming', {
        slow: 'Slow',
        normal: 'Normal',
        fast: 'Fast',
      }),
      intent: text(
        'Analyzing the authentication system',
        'Intent text shown in header',
        'e.g., Analyzing auth system...',
      ),
    },
    // Gives the simulation two finished tools by default. "Response Only (Slow)" therefore passes
    // an empty list explicitly, while "Long Content (Slow)" names no activities and relies on
    // these.
    mockData: () => ({ activities: two }),
    variants: [
      {
        name: 'Response Only (Slow)',
        description: 'Document preview with gradient and toggle - slow to observe cross-fade',
        props: { activities: [], simulationSpeed: 'slow' },
      },
      {
        name: 'After Tools (Normal)',
        description: 'Shows last few lines in large card with batched updates',
        props: { activities: three, intent: 'Analyzing authentication handlers' },
      },
      {
        name: 'Long Content (Slow)',
        description: 'Best for observing gradient at top and cross-fade effect',
        props: { simulationSpeed: 'slow' },
      },
      {
        name: 'After Mixed (Fast)',
        description: 'Fast streaming after tools + commentary',
        props: { activities: twoExplained, simulationSpeed: 'fast', intent: 'Searching for patterns' },
      },
    ],
  }),
];
