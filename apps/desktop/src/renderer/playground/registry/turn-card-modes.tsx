/*
 * Registers one entry that compares the two display modes of a turn card on sample workflows. The
 * variants pass whole sample objects as props, and the `initialMode` control chooses the starting
 * mode. The last variant reuses the mixed sample and sets its own mode after the spread, so that
 * value wins.
 */
import { TurnCardModesDemo } from '../demos/turn-cards.tsx';
import { customerSupport, deployment, incidentResponse, simpleMix, threeSteps } from '../samples/workflows.ts';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, select } from './define-entry.ts';

export const turnCardModesComponents = [
  defineEntry({
    id: 'turn-card-modes-all',
    name: 'All Tool Types',
    category: 'TurnCard Modes',
    description: 'Compare Informative vs Detailed mode with various tool types and workflows',
    component: TurnCardModesDemo,
    wrapper: PaddedWrapper,
    layout: 'top',
    props: {
      initialMode: select('detailed', 'Starting display mode', { informative: 'Informative', detailed: 'Detailed' }),
    },
    // Returns the shared sample object itself, not a copy, on each call. Code that receives it
    // must not change it, or later uses of the sample would see the change.
    mockData: () => threeSteps,
    variants: [
      {
        name: '🚨 Incident Response',
        description: 'Production incident: Sentry → Slack → GitHub → Fix → Deploy (12 steps)',
        props: incidentResponse,
      },
      {
        name: '🚀 Full-Stack Deployment',
        description: 'Feature development through CI/CD to production (16 steps)',
        props: deployment,
      },
      {
        name: '💬 Customer Support',
        description: 'Cross-platform support: Gmail → Stripe → ClickUp → Slack (10 steps)',
        props: customerSupport,
      },
      {
        name: 'Simple: Native + MCP Mix',
        description: 'Quick demo with native tools and MCP sources',
        props: simpleMix,
      },
      // This variant has the same activities as the previous one, but in a new list. When the user switches between the
      // two, the new list makes the component end a running replay.
      {
        name: 'Informative Mode Preview',
        description: 'Same mix starting in Informative mode',
        props: { ...simpleMix, activities: [...simpleMix.activities], initialMode: 'informative' },
      },
    ],
  }),
];
