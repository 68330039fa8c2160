/*
 * Connects the general input container to one session. Values flow down from the session's atoms
 * and the workspace's atoms, and each callback sends the user's choice back as a command or an
 * option change for the same session id. The component keeps no state of its own, so a change
 * shows up when the atoms change. Callbacks that depend on the session's present state read it
 * again when they are called.
 */
import { isSessionConnectionUnavailable } from '@zorva-agent/shared/config/connection-rules';
import { findLabelById } from '@zorva-agent/shared/labels';
import { useAtomValue } from 'jotai';
import { pendingPermissionAtomFamily, respondToPermission } from '@/atoms/questions.ts';
import { sendMessage } from '@/atoms/send-message.ts';
import * as commands from '@/atoms/session-commands.ts';
import { changeSessionOptions, sessionOptionsAtomFamily } from '@/atoms/session-options.ts';
import { getSessionMeta, sessionMetaAtomFamily, windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { enabledModesAtom, labelsAtom, skillsAtom, sourcesAtom } from '@/atoms/workspace-data.ts';
import { InputContainer, type InputContainerProps } from '@/components/input/input-container.tsx';
import { useEffectiveConnection } from '@/components/input/toolbar/use-effective-connection.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';

/**
 * The overrides are spread last, so they win over everything above them, including the callbacks.
 * A property that is passed as undefined also replaces the session's value; leave it out to keep
 * that value.
 */
type SessionComposerProps = { sessionId: string } & Partial<InputContainerProps>;

/** The composer for a session. Properties that are passed in replace the values from the session. */
export function SessionComposer({ sessionId, ...overrides }: SessionComposerProps) {
  const session = useAtomValue(sessionMetaAtomFamily(sessionId));
  const options = useAtomValue(sessionOptionsAtomFamily(sessionId));
  // A pending permission request becomes the structured input of the container, and the answer
  // goes back through onStructuredResponse.
  const question = useAtomValue(pendingPermissionAtomFamily(sessionId));
  const labels = useAtomValue(labelsAtom);
  const { connections, connection } = useEffectiveConnection(session?.llmConnection);

  // If there is no connection at all, the composer is not disabled, because its model picker leads to the settings,
  // where the user can add one.
  const hasConnections = connections.length > 0;
  // Without the first condition, an empty list of connections could also disable sending. The same
  // flag decides the model: with no connections, the session's own model is ignored and the
  // default model of the connection, or an empty text, is used.
  const isUnavailable = hasConnections && isSessionConnectionUnavailable(session?.llmConnection, connections);

  // The command takes the whole list of labels, so the new one is added to the entries as they are
  // at this moment. Entries from the last render could be out of date, and saving them would drop
  // a label that was added since.
  function addLabel(labelId: string) {
    const entries = getSessionMeta(sessionId)?.labels ?? [];
    // A label that is already there is not added twice, and its editor does not open again.
    if (entries.includes(labelId)) return;
    void commands.setSessionLabels(sessionId, [...entries, labelId]);
    // A label with a value type still needs its value, so its editor is requested at once, without
    // waiting for the command above.
    if (findLabelById(labels, labelId)?.valueType) raiseWindowEvent('zorva:edit-label', { sessionId, labelId });
  }

  function stop(isSilent?: boolean) {
    // Checks the state at the time of the call, so a late click after the work has ended sends no
    // stop command.
    if (getSessionMeta(sessionId)?.isProcessing) commands.stopSession(sessionId, isSilent);
  }

  return (
    <InputContainer
      sessionId={sessionId}
      workspaceId={useAtomValue(windowWorkspaceIdAtom) ?? undefined}
      isProcessing={session?.isProcessing}
      isEmptySession={!session?.messageCount}
      contextStatus={{
        isCompacting: session?.currentStatus?.statusType === 'compacting',
        inputTokens: session?.tokenUsage?.inputTokens,
        contextWindow: session?.tokenUsage?.contextWindow,
      }}
      onSubmit={(text, attachments, skillSlugs) => sendMessage(sessionId, text, attachments, skillSlugs)}
      onStop={stop}
      structuredInput={question && { type: 'permission', data: question }}
      onStructuredResponse={(response, request) => {
        // Only permission requests are passed in above. The check also narrows the type, so that
        // allowed and alwaysAllow can be read. Both ids come from the request, so the answer goes
        // to the question that was shown.
        if (response.type !== 'permission') return;
        void respondToPermission(request.sessionId, request.requestId, response.allowed, response.alwaysAllow);
      }}
      currentModel={(hasConnections && session?.model) || connection?.defaultModel || ''}
      onModelChange={(model, connection) => void commands.setSessionModel(sessionId, model, connection)}
      currentConnection={session?.llmConnection}
      onConnectionChange={(connection) => void commands.setSessionConnection(sessionId, connection)}
      connectionUnavailable={isUnavailable}
      disableSend={isUnavailable}
      {...options}
      enabledModes={useAtomValue(enabledModesAtom)}
      onPermissionModeChange={(permissionMode) => changeSessionOptions(sessionId, { permissionMode })}
      onThinkingLevelChange={(thinkingLevel) => changeSessionOptions(sessionId, { thinkingLevel })}
      onUltrathinkChange={(ultrathinkEnabled) => changeSessionOptions(sessionId, { ultrathinkEnabled })}
      skills={useAtomValue(skillsAtom)}
      sources={useAtomValue(sourcesAtom)}
      enabledSourceSlugs={session?.enabledSourceSlugs}
      onSourcesChange={(slugs) => commands.setSessionSources(sessionId, slugs)}
      workingDirectory={session?.workingDirectory}
      sessionFolderPath={session?.sessionFolderPath}
      onWorkingDirectoryChange={(folder) => void commands.setWorkingDirectory(sessionId, folder)}
      labels={labels}
      sessionLabels={session?.labels}
      onLabelAdd={addLabel}
      currentSessionStatus={session?.sessionStatus || 'todo'}
      {...overrides}
    />
  );
}
