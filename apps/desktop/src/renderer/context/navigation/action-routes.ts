/*
 * Carries out the actions that a route can name, such as creating, renaming or deleting a session.
 * `handleActionNavigation` takes the workspace from the window's atom and passes most actions
 * straight to a command or the app bridge. A new session takes several steps: it is created,
 * shown, and then given its text as a draft or a sent message. Nothing here asks the user for
 * confirmation, so that must happen before the call.
 */
import { PERMISSION_MODE_ORDER } from '@zorva-agent/core';
import { withoutHidden } from '@zorva-agent/ui/lib/hidden-characters.ts';
import { z } from 'zod';
import { restoreDraft, setDraftText } from '@/atoms/drafts.ts';
import { sendMessage } from '@/atoms/send-message.ts';
import * as commands from '@/atoms/session-commands.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import type { ParsedActionRoute } from '../../../shared/route-parser.ts';
import type { ContentBadge, PermissionMode, SessionFilter } from '../../../shared/types.ts';
import { showView } from './views.ts';

/**
 * `start` and `end` are offsets into the message text. The shape only requires whole numbers from
 * 0 up, and `parseBadges` compares them with the text.
 */
const badgeShape = z.object({
  type: z.enum(['source', 'skill', 'file', 'folder', 'context', 'command']),
  label: z.string(),
  rawText: z.string(),
  filePath: z.string().optional(),
  collapsedLabel: z.string().optional(),
  start: z.int().nonnegative(),
  end: z.int().nonnegative(),
});

/** Runs an action. Does nothing if a required parameter is missing. */
export async function handleActionNavigation({ name, id, params }: ParsedActionRoute): Promise<unknown> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  if (!workspaceId) return undefined;
  // An unknown mode becomes undefined. `set-mode` then does nothing, while `new-session` passes no
  // mode on.
  const mode = modeOf(params);
  switch (name) {
    case 'new-session':
      return newSession(workspaceId, params);
    case 'rename-session':
      return id && params.name && commands.renameSession(id, params.name);
    case 'delete-session':
      return id && commands.deleteSession(id, true);
    case 'flag-session':
      return id && commands.flagSession(id);
    case 'unflag-session':
      return id && commands.unflagSession(id);
    case 'set-mode':
      return id && mode && commands.setSessionPermissionMode(id, mode);
    case 'oauth':
      return id && signIn(workspaceId, id);
    case 'delete-source':
      return id && window.appBridge.deleteSource(workspaceId, id);
    case 'copy':
      return params.text && navigator.clipboard.writeText(params.text);
    default:
      return console.warn('[Navigation] Unknown action:', name);
  }
}

export function modeOf(params: ParsedActionRoute['params']): PermissionMode | undefined {
  return PERMISSION_MODE_ORDER.find((mode) => mode === params.mode);
}

async function newSession(workspaceId: string, params: ParsedActionRoute['params']): Promise<void> {
  const { input, status, label } = params;
  const { id } = await commands.createSession(workspaceId, {
    name: params.name || undefined,
    sessionStatus: status || undefined,
    labels: label ? [label] : undefined,
    permissionMode: modeOf(params),
    workingDirectory: params.workdir || undefined,
    model: params.model || undefined,
    systemPromptPreset: params.systemPrompt || undefined,
  });
  let filter: SessionFilter = { kind: 'allSessions' };
  // The list shown next to the session must suit it. If a link has both a status and a label, the
  // session gets both, but the status decides the filter.
  if (status) filter = { kind: 'state', stateId: status };
  else if (label) filter = { kind: 'label', labelId: label };
  showView({ navigator: 'sessions', filter, details: { type: 'session', sessionId: id } });

  if (!input) return;
  // Only the exact text "true" sends the message. Otherwise the input waits as a draft.
  if (params.send !== 'true') return setDraftText(id, withoutHidden(input));
  const isSent = await sendMessage(id, input, [], undefined, parseBadges(input, params.badges));
  // If sending fails, the text goes back into the draft, so the user does not lose it.
  if (!isSent) restoreDraft(id, { text: withoutHidden(input), attachments: [] });
}

async function signIn(workspaceId: string, sourceSlug: string): Promise<void> {
  const result = await window.appBridge.startSourceOAuth(workspaceId, sourceSlug);
  // Turns a reported failure into a rejection, which reaches the caller of
  // `handleActionNavigation`.
  if (!result.success) throw new Error(result.error);
}

/**
 * Reads the badges in a link, which are a list in JSON. Returns an empty list if one of the badges does not match a
 * part of the text.
 */
function parseBadges(text: string, json?: string): ContentBadge[] {
  if (!json) return [];
  try {
    // For a text of 5 characters, a badge from 0 to 5 passes, but one from 0 to 6 fails and the
    // whole list is dropped. Broken JSON ends in the same `catch`, so the message is still sent,
    // without badges.
    return z.array(badgeShape.refine(({ start, end }) => start <= end && end <= text.length)).parse(JSON.parse(json));
  } catch (error) {
    console.warn('[Navigation] Failed to parse badges param:', error);
    return [];
  }
}
