/*
 * Shows turn cards with sample data in three ways: as a plain card, with an answer that arrives in
 * pieces, and with a replay of recorded activities. Both demos pass their state down to
 * SampleTurnCard, which adds the fixed turn id and the mock platform actions. The timing lives in
 * the hooks. The components here turn a hook's state into the streaming and complete flags, which
 * are opposites in both demos.
 */
import type { DisplayMode } from '@zorva-agent/ui/chat/activity-row.tsx';
import { TurnCard, type TurnCardProps } from '@zorva-agent/ui/chat/turn-card.tsx';
import { UserMessageBubble } from '@zorva-agent/ui/chat/user-message-bubble.tsx';
import { Play, RotateCcw } from 'lucide-react';
import { Button } from '@/components/ui/button.tsx';
import { log } from '../log.ts';
import streamedAnswer from '../samples/texts/streamed-answer.md?raw';
import type { Workflow } from '../samples/workflows.ts';
import { Segment, Segments } from '../shell/segments.tsx';
import { mockPlatformActions } from '../wrappers.tsx';
import { useFollowing } from './use-following.ts';
import { useReplay } from './use-replay.ts';
import { type SimulationSpeed, useStreamingSimulation } from './use-streaming-simulation.ts';

const MODE_HINTS = {
  informative: 'Hides MCP/API tool names and params, shows only source + intent',
  detailed: 'Shows full tool names, params, and all metadata',
};

/**
 * The caller's props are spread last, so a handler such as the onOpenActivityDetails of
 * TurnCardModesDemo wins over a mock action of the same name.
 */
export function SampleTurnCard(props: Omit<TurnCardProps, 'turnId'>) {
  // The card reads `defaultExpanded` only when it is created, so the key makes React create a new card for each value.
  return <TurnCard key={String(props.defaultExpanded)} turnId="playground-turn" {...mockPlatformActions} {...props} />;
}

export function StreamingSimulationTurnCard({
  simulationSpeed,
  ...turn
}: Pick<TurnCardProps, 'activities' | 'intent'> & { simulationSpeed?: SimulationSpeed }) {
  // Without a simulationSpeed, the hook's own default of 'normal' applies.
  const { streamedText, isComplete, startedAt } = useStreamingSimulation(streamedAnswer, simulationSpeed);
  const response = { text: streamedText, isStreaming: !isComplete, streamStartTime: startedAt };
  // The flags change one timer step after the last piece of text appears, because the hook reports
  // completion in a separate step. No defaultExpanded is passed, so the key stays the same and one
  // card lives through the whole stream.
  return <SampleTurnCard {...turn} response={response} isStreaming={!isComplete} isComplete={isComplete} />;
}

export function TurnCardModesDemo({
  userMessage,
  activities,
  response,
  initialMode = 'detailed',
}: Workflow & { initialMode?: DisplayMode }) {
  // A mode chosen with the buttons lasts until initialMode itself changes, which then replaces the
  // choice.
  const [mode, setMode] = useFollowing(initialMode);
  // The hook compares the list by identity, so the caller must pass the same array on each render,
  // or a running replay ends.
  const replay = useReplay(activities);
  return (
    <div className="space-y-4">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-[10px] bg-foreground/3 p-3 text-sm text-muted-foreground">
        <Button
          variant="outline"
          size="sm"
          className="w-22 text-foreground"
          onClick={replay.isStarted ? replay.reset : replay.play}
        >
          {replay.isStarted ? <RotateCcw /> : <Play />}
          {replay.isStarted ? 'Reset' : 'Play'}
        </Button>
        <span className="h-5 border-l" />
        Display Mode:
        <Segments label="Display mode">
          <Segment isChosen={mode === 'informative'} onClick={() => setMode('informative')}>
            Informative
          </Segment>
          <Segment isChosen={mode === 'detailed'} onClick={() => setMode('detailed')}>
            Detailed
          </Segment>
        </Segments>
        <span className="basis-full text-xs">{MODE_HINTS[mode]}</span>
      </div>
      {userMessage && <UserMessageBubble content={userMessage} />}
      <SampleTurnCard
        defaultExpanded
        activities={replay.activities}
        response={replay.isPlaying ? undefined : response}
        isStreaming={replay.isPlaying}
        isComplete={!replay.isPlaying}
        displayMode={mode}
        animateResponse={replay.isStarted}
        onOpenActivityDetails={({ id, toolName }) => log('Open activity details:', id, toolName)}
      />
    </div>
  );
}
