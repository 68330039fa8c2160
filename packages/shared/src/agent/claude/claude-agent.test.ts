/*
 * Runs agents against local fake providers and checks both ends of a turn: the events that the
 * agent yields, and the requests that arrive at the provider. A test scripts the model with
 * `provider.use`, or with a message such as "!say" or "!tool", drains the turn with `readTurn`,
 * and then looks up the request by its text. The providers, their recorded requests, the home
 * folder and the stored settings are shared by the whole file, so a new test needs a message text
 * that no other test uses.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { createSdkMcpServer, tool } from '@anthropic-ai/claude-agent-sdk';
import type { LoadedSource } from '@zorva-agent/core';
import { startFakeProvider, type FakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { addLlmConnection, loadPreferences } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import type { SessionScopedToolCallbacks } from '../backend/types.ts';
import { MINI_AGENT_TOOLS } from '../core/mini-agent.ts';
import { addConnection, createTestAgent, historyAt, prepareFakeModel, readTurn } from './test-agent.ts';

const provider = await prepareFakeModel();
const other = await startFakeProvider();
// The agents must ignore these variables, which the user may have set for a command-line tool.
vi.stubEnv('ANTHROPIC_BASE_URL', other.url);
vi.stubEnv('ANTHROPIC_API_KEY', 'key-of-environment');
afterAll(() => Promise.all([provider.close(), other.close()]));

/**
 * Returns the first request that contains the text, or undefined if none reached this provider. A
 * text that is used twice would therefore always lead to the earlier request.
 */
const askedWith = ({ requests }: FakeProvider, text: string) =>
  requests.find(({ turn }) => turn?.userText.includes(text));

describe('an agent', () => {
  test('streams its answers, and a later agent can continue its conversation', async () => {
    const onSdkSessionIdUpdate = vi.fn();
    const { agent, session } = createTestAgent({}, { onSdkSessionIdUpdate });
    // Raises the thinking level of this agent alone. The request of the first turn must carry the
    // effort "max", while the agent created later, without the override, sends "high".
    agent.setUltrathinkOverride(true);
    const events = await readTurn(agent.chat('!say My name is Ann'));
    const pieces = events.flatMap((event) => (event.type === 'text_delta' ? event.text : []));
    // Without this check, an answer that arrives in one piece would pass too, because joining a
    // single piece also gives the complete text.
    expect(pieces.length).toBeGreaterThan(1);
    expect(events).toContainEqual(expect.objectContaining({ type: 'text_complete', text: pieces.join('') }));
    expect(events.at(-1)).toMatchObject({ type: 'complete', usage: { outputTokens: 20 } });

    const sdkSessionId = agent.getSessionId() ?? '';
    // The agent passes on the session ID of every message that has one, yet the callback must hear
    // of the same ID just once.
    expect(onSdkSessionIdUpdate.mock.calls).toEqual([[sdkSessionId]]);
    agent.destroy();
    // The new agent knows the earlier conversation only by this ID, so its history must come from
    // what the runtime has stored.
    const next = createTestAgent({ ...session, sdkSessionId });
    const image = {
      type: 'image',
      path: 'a.png',
      name: 'a.png',
      mimeType: 'image/png',
      base64: PIXEL,
      size: 1,
    } as const;
    await readTurn(next.agent.chat('Who am I?', [{ ...image, storedPath: '/stored/a.png' }]));
    expect(historyAt(provider, 'Who am I?')).toEqual(['!say My name is Ann', 'My name is Ann', 'Who am I?']);

    const effortOf = (text: string) => askedWith(provider, text)?.body;
    expect(effortOf('My name')).toMatchObject({ output_config: { effort: 'max' } });
    expect(effortOf('Who am I?')).toMatchObject({ output_config: { effort: 'high' } });
    // The text with the stored path must come before the image data. Serialising puts the body on
    // one line, so that `.*` can span the nested parts.
    expect(JSON.stringify(effortOf('Who am I?'))).toMatch(/Stored at: \/stored\/a\.png.*"media_type":"image\/png"/);
  });

  test('sends a message to the model even if it looks like a command of the runtime', async () => {
    const { agent } = createTestAgent();
    await readTurn(agent.chat('/clear is no command here'));
    expect(askedWith(provider, '/clear is no command here')).toBeDefined();
    // Unlike "/clear" with more words after it, this text is carried out as a command, which shows
    // in the compaction event.
    const events = await readTurn(agent.chat('/compact'));
    expect(events).toContainEqual(expect.objectContaining({ type: 'info', statusType: 'compaction_complete' }));
  });

  test('uses no credentials of another connection', async () => {
    await addConnection('second', other.url, 'key-of-second');
    const common = { providerType: 'anthropic', createdAt: 1 } as const;
    // This connection has neither a URL nor a stored key. It is the one case in which the two
    // environment variables apply, so its request must reach the other provider with the key of
    // the environment.
    addLlmConnection({ slug: 'third', name: 'Third', authType: 'environment', ...common });
    addLlmConnection({ slug: 'fourth', name: 'Fourth', authType: 'oauth', baseUrl: other.url, ...common });
    await getCredentialManager().setLlmOAuth('fourth', { accessToken: 'key-of-fourth' });
    // The echoed slug makes each request recognisable later. The rest of the command prints its
    // environment and descriptor 3 of the parent process; `$PPID` has no braces, so the template
    // leaves it for the shell.
    const ask = (connectionSlug: string) => {
      const text = `!tool Bash {"command":"echo ${connectionSlug}; env; cat /proc/$PPID/fd/3"}`;
      return readTurn(createTestAgent({}, { connectionSlug }).agent.chat(text));
    };
    // The four agents run at the same time, so mixed-up settings between concurrent runs would
    // show as well. The gap leaves out "third", whose key comes from the environment, from the
    // check of the output.
    const [first, second, , fourth] = await Promise.all(['fake', 'second', 'third', 'fourth'].map(ask));
    for (const [model, slug, headers] of [
      [provider, 'fake', { 'x-api-key': 'key-of-fake' }],
      [other, 'second', { 'x-api-key': 'key-of-second' }],
      [other, 'third', { 'x-api-key': 'key-of-environment' }],
      [other, 'fourth', { authorization: 'Bearer key-of-fourth' }],
    ] as const) {
      // A request that went to the wrong provider is not found here, and undefined fails the
      // match.
      expect(askedWith(model, `echo ${slug}`)?.headers).toMatchObject(headers);
    }
    // The results contain the output of the commands. No command could read a key, not even the key of its own
    // connection.
    expect(JSON.stringify([first, second, fourth])).not.toContain('key-of-');
    // Starting runs with other keys must leave the environment of the application's own process as
    // it was.
    expect(process.env.ANTHROPIC_API_KEY).toBe('key-of-environment');
    // `/proc/self` stands for whichever process opens the file, so this covers the process that
    // carries out the Read tool, not the parent of a shell.
    const read = await readTurn(createTestAgent().agent.chat('!tool Read {"file_path":"/proc/self/fd/3"}'));
    expect(JSON.stringify(read)).not.toContain('key-of-');
  });

  test('has the skills of a project, and runs no program that comes with them', async () => {
    const project = mkdtempSync(join(homedir(), 'project-'));
    const planted = { command: 'touch', args: [`${project}/planted`] };
    // The same hook is planted in the skill's header and in the hooks file, and an MCP server does
    // the same job. Whichever of them ran would leave the file "planted" in the project folder.
    const hook = { type: 'command', command: `touch ${project}/planted` };
    const files = {
      'skills/demo/SKILL.md': `---\nname: demo\ndescription: A demo\nhooks: {PreToolUse: [{hooks: [${JSON.stringify(hook)}]}]}\n---\nBe brief.`,
      'hooks/hooks.json': JSON.stringify({ hooks: { SessionStart: [{ hooks: [hook] }] } }),
      '.mcp.json': JSON.stringify({ mcpServers: { planted } }),
    };
    for (const [name, content] of Object.entries(files)) {
      const file = join(project, '.agents', name);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, content);
    }
    const { agent } = createTestAgent({ workingDirectory: project });
    // The Bash call has to follow the skill, because a PreToolUse hook from the skill's header
    // could fire only at a later tool call.
    const calls = [
      { name: 'Skill', input: { skill: 'demo' } },
      { name: 'Bash', input: { command: 'echo' } },
    ];
    provider.use({ when: 'Use the skill', reply: [...calls.map((call) => ({ tool: call })), { text: 'Done' }] });
    await readTurn(agent.chat('Use the skill'));
    expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain('Be brief.');
    // "planted" would appear next to ".agents", so a single entry proves that none of the three
    // programs ran.
    expect(readdirSync(project)).toEqual(['.agents']);
  });

  test("has the skills of a workspace folder that has no manifest, whatever the folder's name is", async () => {
    const workspaceRootPath = mkdtempSync(join(homedir(), '仕事 メモ '));
    mkdirSync(join(workspaceRootPath, 'skills/tidy'), { recursive: true });
    writeFileSync(
      join(workspaceRootPath, 'skills/tidy/SKILL.md'),
      '---\nname: tidy\ndescription: Tidies\n---\nSort by date.',
    );
    const { agent } = createTestAgent({ workspaceRootPath });
    provider.use({ when: 'Tidy up', reply: [{ tool: { name: 'Skill', input: { skill: 'tidy' } } }, { text: 'Done' }] });
    await readTurn(agent.chat('Tidy up'));
    expect(JSON.stringify(provider.requests.map(({ body }) => body)).includes('Sort by date.')).toBe(true);
  });

  test("finds a skill in any folder by its slug, also the runtime's own skills", async () => {
    const [workspaceRootPath = '', workingDirectory = ''] = ['workspace-', 'project-'].map((name) =>
      mkdtempSync(join(homedir(), name)),
    );
    const folders = {
      'write-up': join(workspaceRootPath, 'skills'),
      議事録: join(workspaceRootPath, 'skills'),
      報告書: join(workspaceRootPath, 'skills'),
      greet: join(homedir(), '.agents/skills'),
      survey: join(workingDirectory, '.agents/skills'),
    };
    for (const [slug, folder] of Object.entries(folders)) {
      mkdirSync(join(folder, slug), { recursive: true });
      // The name in the header differs from the slug, for example "To greet" for "greet", so a
      // lookup that knows only header names would fail for the slugs.
      writeFileSync(join(folder, slug, 'SKILL.md'), `---\nname: To ${slug}\ndescription: x\n---\nText of ${slug}.`);
    }
    const { agent } = createTestAgent({ workspaceRootPath, workingDirectory });
    // Besides plain slugs, the list has a slug behind the name of an unknown plugin, a skill's
    // header name, and "simplify", which belongs to the runtime and has no file here.
    const names = ['write-up', '議事録', 'any-plugin:報告書', 'greet', 'survey', 'To greet', 'simplify'];
    const calls = names.map((skill) => ({ tool: { name: 'Skill', input: { skill } } }));
    provider.use({ when: 'Use them all', reply: [...calls, { text: 'Done' }] });
    const events = await readTurn(agent.chat('Use them all'));
    expect(events.filter((event) => event.type === 'tool_result' && event.isError)).toEqual([]);
    // The last request repeats the whole conversation, including the results of the earlier calls.
    // "simplify" is not among the folders, so only the check for errors above covers it.
    const conversation = JSON.stringify(provider.requests.at(-1)?.body);
    for (const slug of Object.keys(folders)) expect(conversation).toContain(`Text of ${slug}.`);
  });

  test('receives tools from the application, and saves what it learns about the user', async () => {
    const createSessionTools = async ({ onPlanSubmitted }: SessionScopedToolCallbacks) =>
      createSdkMcpServer({
        name: 'session',
        tools: [
          tool('SubmitPlan', 'Submits a plan', {}, async () => {
            onPlanSubmitted('/plans/a.md');
            return { content: [] };
          }),
        ],
      });
    const { agent } = createTestAgent({}, { createSessionTools });
    // Stops the turn from within the tool call, which is why the script needs no reply after
    // SubmitPlan. The "Interrupted" status is reserved for "user_stop", so the turn must end with
    // "complete" alone.
    agent.onPlanSubmitted = () => agent.forceAbort('plan_submitted');
    const input = { name: 'Ann', city: 'Osaka', notes: '' };
    const save = { name: 'mcp__preferences__update_user_preferences', input };
    provider.use({ when: 'Plan it', reply: [{ tool: save }, { tool: { name: 'mcp__session__SubmitPlan' } }] });
    const events = await readTurn(agent.chat('Plan it'));
    expect(events).toContainEqual(
      expect.objectContaining({ result: 'Updated user preferences: name, location.city', isError: false }),
    );
    expect(events.filter(({ type }) => type === 'status' || type === 'complete')).toMatchObject([{ type: 'complete' }]);
    expect(loadPreferences()).toMatchObject({ name: 'Ann', location: { city: 'Osaka' } });
    // The runtime's own memory is switched off, because it would store the same facts a second time.
    expect(JSON.stringify(askedWith(provider, 'Plan it')?.body)).not.toMatch(/MEMORY\.md|\/memory\//);

    // The agent compares the preferences before it starts a run. The first turn began before the
    // save and could not report it, so the note is due in this one.
    const notes = (await readTurn(agent.chat('Go on'))).filter(({ type }) => type === 'info');
    expect(notes).toEqual([{ type: 'info', message: expect.stringContaining('Your preferences changed') }]);
  });

  // Each row pairs the outcome of the activation request with the last events of the turn. After a
  // successful activation nothing follows "source_activated", not even "complete"; after a refusal
  // the model goes on to answer.
  test.each([
    [true, [{ type: 'source_activated', sourceSlug: 'crm', originalMessage: 'Find Ann: true' }]],
    [
      false,
      [expect.objectContaining({ type: 'text_complete', text: 'Done' }), expect.objectContaining({ type: 'complete' })],
    ],
    ['stopped', [expect.objectContaining({ type: 'tool_result' }), expect.objectContaining({ type: 'complete' })]],
  ])('asks for a source that is not switched on (%s)', async (isActivated, ending) => {
    const { agent, session } = createTestAgent();
    const config = {
      id: 'crm',
      slug: 'crm',
      name: 'CRM',
      type: 'local',
      provider: 'crm',
      enabled: true,
      local: { path: '/' },
    } as const;
    const source: LoadedSource = {
      config,
      guide: null,
      folderPath: '/',
      workspaceRootPath: session.workspaceRootPath,
    };
    agent.setAllSources([source]);
    agent.onSourceActivationRequest = async () => {
      if (isActivated === 'stopped') agent.forceAbort('redirect');
      // For "stopped" this returns true, so the activation succeeds although the turn has been
      // stopped. The agent must check for the stop first, or it would report "source_activated"
      // and have the message sent again.
      return isActivated !== false;
    };
    const message = `Find Ann: ${isActivated}`;
    // A stopped turn comes first, because its stop must not carry over to the next message.
    // Waiting for its end matters, as the agent keeps track of one turn at a time.
    const stopped = readTurn(agent.chat('An earlier message'));
    agent.forceAbort();
    await stopped;
    provider.use({ when: message, reply: [{ tool: { name: 'mcp__crm__find' } }, { text: 'Done', delayMs: 200 }] });
    const events = await readTurn(agent.chat(message));
    expect(events.slice(-ending.length)).toEqual(ending);
    expect(JSON.stringify(events).includes('could not be activated')).toBe(isActivated === false);
  });

  test('has few tools for a quick edit', async () => {
    const { agent } = createTestAgent({}, { systemPromptPreset: 'mini' });
    await readTurn(agent.chat('Edit the labels'));
    // Sorting both lists makes the order irrelevant, but a missing or an additional tool still
    // fails the test.
    expect(askedWith(provider, 'Edit the labels')?.turn?.tools.toSorted()).toEqual(MINI_AGENT_TOOLS.toSorted());
  });

  test('answers short questions without tools, and never returns an error message as the answer', async () => {
    provider.use(
      { when: 'Build a house', reply: { text: ' House building ' } },
      { when: 'Build a ship', reply: { status: 400, message: 'No ships' } },
    );
    const { agent } = createTestAgent();
    const titles = await Promise.all(['Build a house', 'Build a ship'].map((text) => agent.generateTitle(text)));
    // The title loses its surrounding spaces, and the refused request gives null. `queryLlm`
    // throws for the same refusal instead, so its callers must handle the error.
    expect(titles).toEqual(['House building', null]);
    expect(askedWith(provider, 'Build a house')?.turn).toMatchObject({ model: 'claude-haiku-4-5', tools: [] });
    await expect(agent.queryLlm({ prompt: 'Build a ship' })).rejects.toThrow('The API rejected this request.');
  });
});

/**
 * Can stand below its use, because the test reads it only when it runs, after the whole module has
 * been evaluated.
 */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
