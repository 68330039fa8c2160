import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace } from '@zorva-agent/shared/config';
import { ensureSourcesDir, saveSourceConfig } from '@zorva-agent/shared/sources';
import { expect, test } from 'vitest';
import type { SendMessage } from '../agent/sign-in-requests.ts';
import { prepareConfig } from '../agent/test-agents.ts';
import { SessionRegistry } from '../session/session-registry.ts';
import { executePromptHook } from './prompt-hooks.ts';

test('a prompt runs in a new session, with the sources and skills that it mentions, and in Explore mode', async () => {
  prepareConfig();
  const rootPath = join(mkdtempSync(join(homedir(), 'place-')), 'notes');
  const workspace = addWorkspace({ name: 'Notes', rootPath });
  ensureSourcesDir(rootPath);
  const mcp = { url: 'https://linear.example', authType: 'none' } as const;
  saveSourceConfig(rootPath, { id: 'l', slug: 'linear', name: 'L', provider: 'l', enabled: true, type: 'mcp', mcp });
  mkdirSync(join(rootPath, 'skills/triage'), { recursive: true });
  writeFileSync(join(rootPath, 'skills/triage/SKILL.md'), '---\nname: Triage\ndescription: Sorts\n---\nSort them.');
  const registry = new SessionRegistry(() => {});
  const sent: unknown[] = [];
  const sendMessage: SendMessage = async (_, text, options) => void sent.push({ text, ...options });

  const prompt = 'Look at @linear with @triage and @nobody, then tell.';
  const mentions = ['linear', 'triage', 'nobody'];
  const { sessionId } = await executePromptHook(registry, workspace, { prompt, mentions }, sendMessage);
  expect(registry.get(sessionId)).toMatchObject({
    name: 'Hook: Look at @linear with @triage and @nobody, then tel...',
    permissionMode: 'safe',
    enabledSourceSlugs: ['linear'],
  });
  expect(sent).toEqual([{ text: prompt, skillSlugs: ['triage'] }]);

  const report = { prompt: 'Daily report', mentions: [], agentSlug: 'clerk', agentPermissionMode: 'ask' as const };
  const run = await executePromptHook(registry, workspace, report, sendMessage);
  expect(registry.get(run.sessionId)).toMatchObject({
    name: '[clerk] Daily report',
    permissionMode: 'ask',
    agentSlug: 'clerk',
  });
});
