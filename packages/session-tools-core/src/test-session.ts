/*
 * Sets up a workspace on disk and a context whose callbacks only record what they receive. A test
 * writes its files, calls tools by name and then looks at the results, the folder and `heard`.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { callTool } from '@zorva-agent/shared/mcp';
import type { InProcessContext } from './context.ts';
import { renderTemplate } from './render-template.ts';
import { inProcessTools } from './table.ts';

/** Creates a session for tests, with every tool and a temporary workspace. */
export function createTestSession(fields: Partial<InProcessContext> = {}) {
  const root = mkdtempSync(join(homedir(), 'workspace-'));
  const folder = join(root, 'sessions', 's');
  mkdirSync(folder, { recursive: true });
  const heard: unknown[] = [];
  const hear = (what: unknown) => void heard.push(what);
  // `fields` comes last, so it overrides the defaults, as in `{ agentSlug: 'clerk' }`. Passing
  // `callbacks` replaces both recorders, and `heard` then stays empty.
  const context: InProcessContext = {
    sessionId: 's',
    workspacePath: root,
    workspaceId: 'w',
    agentSlug: null,
    callbacks: { onPlanSubmitted: hear, onAuthRequest: hear },
    callLlm: async () => ({ error: 'No model' }),
    ...fields,
  };
  return {
    root,
    folder,
    context,
    /** The arguments of every callback that was called. */
    heard,
    // `renderTemplate` is added here because `inProcessTools` has it only if its feature flag is
    // on.
    call: (name: string, input: object, signal?: AbortSignal) =>
      callTool({ tools: [...inProcessTools, renderTemplate], context }, name, input, signal),
    /** `path` is relative to the workspace's folder. */
    write(path: string, content: string | object): string {
      const file = join(root, path);
      mkdirSync(dirname(file), { recursive: true });
      // A string is written unchanged, so a test can also create broken JSON such as `{`.
      writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
      return file;
    },
  };
}
