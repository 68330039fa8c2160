/*
 * Demonstrates the message field in three settings: the bare field with adjustable properties, a
 * permission request alone, and a chat frame that switches between the two. The field demos share
 * one draft id and one set of send and stop callbacks. Model, mode and similar choices are held as
 * state in the demo and passed back down, so a choice made in the field shows up in it.
 */
import { useState } from 'react';
import type { FreeFormInputProps } from '@/components/input/composer-props.ts';
import { FreeFormInput } from '@/components/input/free-form-input.tsx';
import { InputContainer, type StructuredInputState } from '@/components/input/input-container.tsx';
import { PermissionRequest } from '@/components/input/requests/permission-request.tsx';
import type { BasePermissionRequest } from '../../../shared/types.ts';
import { logs } from '../log.ts';
import { INSTALL_AND_BUILD, mockInputCallbacks, mockPermissionRequest } from '../samples/composer.ts';
import { Segment, Segments } from '../shell/segments.tsx';
import { ChatFrame } from './chat-frame.tsx';
import { useFollowing } from './use-following.ts';
import { useFreshDraft } from './use-sample-session.ts';

/** This model is not in the built-in list, so the message field derives its name from the id. */
export const UNLISTED_MODEL = 'claude-sonnet-4-20250514';

/**
 * Both field demos use this id and call useFreshDraft with it, so they work on the same draft.
 */
const DRAFT_ID = 'input-demo';
const composer = { draftId: DRAFT_ID, onSubmit: mockInputCallbacks.onSubmit, onStop: mockInputCallbacks.onStop };

/**
 * Wraps the field so that its own controls work: each value is passed down together with the
 * setter that changes it.
 */
export function FreeFormInputPlayground({
  safeModeEnabled,
  ...props
}: Partial<FreeFormInputProps> & { safeModeEnabled: boolean }) {
  const [model, setModel] = useFollowing(props.currentModel);
  const [isUltrathink, setIsUltrathink] = useFollowing(props.ultrathinkEnabled);
  // The switch selects one of two starting modes: true gives 'safe', false gives 'ask'. The field
  // can still move to another mode through setMode.
  const [mode, setMode] = useFollowing<FreeFormInputProps['permissionMode']>(safeModeEnabled ? 'safe' : 'ask');
  useFreshDraft(DRAFT_ID);
  // Order matters in this list. The caller's properties come first, so the shared draft id, the
  // callbacks and the state values below replace any that the caller passed.
  return (
    <FreeFormInput
      {...props}
      {...composer}
      currentModel={model}
      onModelChange={setModel}
      ultrathinkEnabled={isUltrathink}
      onUltrathinkChange={setIsUltrathink}
      permissionMode={mode}
      onPermissionModeChange={setMode}
    />
  );
}

/**
 * Accepts just the fields that differ between requests; mockPermissionRequest builds the full
 * request from them.
 */
export function PermissionRequestPlayground(
  fields: Pick<BasePermissionRequest, 'toolName' | 'description' | 'command'>,
) {
  return <PermissionRequest request={mockPermissionRequest(fields)} onResponse={logs('Structured response:')} />;
}

const PLACEHOLDER_MESSAGES = [
  'Could you help me plan three days in Kanazawa?',
  'Gladly. Tell me what you like to do, and I will build the days around that.',
  'Mostly architecture, and as much good food as fits.',
  'Then we start with the castle, the teahouse quarter and the morning market. A plan for each day follows.',
];

/**
 * Built once at module level, so each switch to the permission view passes the same request
 * object.
 */
const REQUEST: StructuredInputState = {
  type: 'permission',
  data: mockPermissionRequest({
    description: 'Execute a shell command to install dependencies',
    command: INSTALL_AND_BUILD,
  }),
};

/**
 * Switches one InputContainer between typing and asking by setting or clearing structuredInput.
 * The component stays mounted throughout, which lets it show the change between the two views. An
 * answer to the request has the same effect as pressing the Input segment.
 */
export function InputTransitions() {
  const [isAsking, setIsAsking] = useState(false);
  const [model, setModel] = useState(UNLISTED_MODEL);
  useFreshDraft(DRAFT_ID);
  return (
    <div className="flex h-full flex-col">
      <div className="space-y-2 border-b px-5 py-3">
        <div className="flex items-baseline justify-between">
          <h3 className="text-sm font-semibold">Input Transitions Test</h3>
          <p className="text-xs text-muted-foreground">Uses real InputContainer component</p>
        </div>
        <Segments label="Mode">
          <Segment isChosen={!isAsking} onClick={() => setIsAsking(false)}>
            Input
          </Segment>
          <Segment isChosen={isAsking} onClick={() => setIsAsking(true)}>
            <span className="size-2 rounded-full bg-amber-500" />
            Permission
          </Segment>
        </Segments>
      </div>
      <ChatFrame bubbles={PLACEHOLDER_MESSAGES}>
        <InputContainer
          {...composer}
          currentModel={model}
          onModelChange={setModel}
          structuredInput={isAsking ? REQUEST : undefined}
          onStructuredResponse={() => setIsAsking(false)}
        />
      </ChatFrame>
    </div>
  );
}
