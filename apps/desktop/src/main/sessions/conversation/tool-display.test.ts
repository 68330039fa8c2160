import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getToolIconsDir } from '@zorva-agent/shared/tool-icons';
import { expect, test } from 'vitest';
import { resolveToolDisplayMeta } from './tool-display.ts';

const workspace = mkdtempSync(join(homedir(), 'workspace-'));
const svg = 'data:image/svg+xml;base64,PHN2Zy8+';

function write(folder: string, name: string, content: string | object): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
}

const stripe = { name: 'Stripe', type: 'api', tagline: 'Payments', icon: '💳', api: { baseUrl: 'https://a.test' } };
write(join(workspace, 'sources/stripe'), 'config.json', stripe);
write(join(workspace, 'sources/drawn'), 'config.json', { ...stripe, name: 'Drawn' });
write(join(workspace, 'sources/drawn'), 'icon.svg', '<svg/>');
write(join(workspace, 'skills/review'), 'SKILL.md', '---\nname: Review\ndescription: Reads code\nicon: 🔎\n---\n');
const git = { id: 'git', displayName: 'Git', icon: 'git.svg', commands: ['git'] };
write(getToolIconsDir(), 'tool-icons.json', { tools: [git] });
write(getToolIconsDir(), 'git.svg', '<svg/>');

const native = (displayName: string, iconDataUrl?: string) => ({ displayName, iconDataUrl, category: 'native' });
const source = (displayName: string, iconDataUrl: string) => ({
  displayName,
  iconDataUrl,
  description: 'Payments',
  category: 'source',
});
const review = { displayName: 'Review', iconDataUrl: '🔎', description: 'Reads code', category: 'skill' };

test.each([
  ['Read', { path: 'a' }, native('Read')],
  ['Bash', { command: 'cd a && git status' }, native('Git', svg)],
  ['Bash', { command: 'ls' }, native('Terminal')],
  ['Bash', undefined, native('Terminal')],
  ['mcp__session__call_llm', undefined, native('LLM Query')],
  ['mcp__session__create_skill', undefined, native('Create Skill')],
  ['mcp__stripe__list__all', undefined, source('Stripe', '💳')],
  ['mcp__api-bridge__api_drawn', undefined, source('Drawn', svg)],
  ['mcp__stripe', undefined, undefined],
  ['mcp__..__x', undefined, undefined],
  ['Skill', { skill: 'my workspace:review' }, review],
  ['Skill', { skill: 'review:' }, undefined],
  ['Skill', undefined, undefined],
  ['Unknown', undefined, undefined],
])('%s %j', (toolName, input, shown) => expect(resolveToolDisplayMeta(toolName, input, workspace)).toEqual(shown));
