/*
 * Defines the entries for the chat's input area: a full layout for watching transitions, the
 * free-form text input and the permission request. The components are demo versions from the
 * playground, and the controls and variants here feed them their props. Starting values come from
 * shared sources, namely the app's model list and the mock permission request.
 */
import { MODELS } from '@zorva-agent/shared/config/models';
import {
  FreeFormInputPlayground,
  InputTransitions,
  PermissionRequestPlayground,
  UNLISTED_MODEL,
} from '../demos/inputs.tsx';
import { INSTALL_AND_BUILD, mockPermissionRequest } from '../samples/composer.ts';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, select, text, textarea, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Shared by the three entries, so that they are listed in one group.
 */
const category = 'Chat Inputs';
/**
 * Read once at load, to give the permission controls their starting values. The default covers a
 * mock without a command, because the textarea needs a string; it applies to undefined but not to
 * null.
 */
const { toolName, description, command = '' } = mockPermissionRequest();
/**
 * Maps each model id to its display name, as select expects: the key is the value passed on and
 * the name is the option's text. If two models shared an id, the later name would win.
 */
const modelNames = Object.fromEntries(MODELS.map(({ id, name }) => [id, name]));

/**
 * In the permission variants, command holds whatever the tool acts on: a shell command for Bash,
 * but a file path for Read and Write.
 */
export const inputComponents: ComponentEntry[] = [
  defineEntry({
    id: 'input-transitions',
    name: 'Input Transitions',
    category,
    description: 'Full app-like layout for testing input animations with messages above and input at bottom',
    component: InputTransitions,
    layout: 'full',
  }),
  defineEntry({
    id: 'freeform-input',
    name: 'FreeFormInput',
    category,
    description: 'Main text input with model selector, slash commands, and attachments',
    component: FreeFormInputPlayground,
    wrapper: PaddedWrapper,
    props: {
      placeholder: text('Message Chat...', 'Placeholder text', 'Message...'),
      disabled: toggle(false, 'Disable the input'),
      isProcessing: toggle(false, 'Show stop button instead of send'),
      currentModel: select(UNLISTED_MODEL, 'Currently selected model', modelNames),
      safeModeEnabled: toggle(false, 'Safe mode badge active'),
      ultrathinkEnabled: toggle(false, 'Ultrathink badge active'),
    },
    variants: [
      { name: 'Default', props: {} },
      { name: 'With Badges', props: { safeModeEnabled: true, ultrathinkEnabled: true } },
      { name: 'Processing', props: { isProcessing: true } },
      { name: 'Disabled', props: { disabled: true } },
    ],
  }),
  defineEntry({
    id: 'permission-request',
    name: 'PermissionRequest',
    category,
    description: 'Structured input for approving tool execution permissions',
    component: PermissionRequestPlayground,
    wrapper: PaddedWrapper,
    props: {
      toolName: text(toolName, 'Name of the tool requesting permission', 'Bash'),
      description: textarea(description, 'Description of what the tool wants to do', {
        placeholder: 'Description...',
        rows: 2,
      }),
      command: textarea(command, 'The command or action being requested', {
        placeholder: 'Command preview...',
        rows: 2,
      }),
    },
    variants: [
      {
        name: 'Bash Command',
        props: { toolName: 'Bash', description: 'Execute a shell command', command: INSTALL_AND_BUILD },
      },
      { name: 'Read File', props: { toolName: 'Read', description: 'Read file contents', command: '/etc/passwd' } },
      {
        name: 'Write File',
        props: { toolName: 'Write', description: 'Create or overwrite a file', command: '/tmp/output.txt' },
      },
    ],
  }),
];
