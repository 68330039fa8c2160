/*
 * Registers vitest cases that run a chat session's agent runtime as a real process while a fake
 * provider scripts the model's replies. The stage supplies the backend under test and the
 * provider, which all cases share, whereas each case starts its own chat. A case makes a runtime
 * start by typing or sending, then compares the processes found on the machine, the requests the
 * provider recorded and the messages the session holds. Processes come and go on their own time,
 * so the checks on them mostly poll.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UpdateAgentOptions } from '@zorva-agent/core';
import type { Step } from '@zorva-agent/fake-provider';
import * as agents from '@zorva-agent/shared/agents';
import { getSessionPath, loadSession } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { expect, onTestFinished, test, vi } from 'vitest';
import { inRepository, inWords, KEY, SLUG, TestChat, type Stage } from './test-stage.ts';

const MINUTE_MS = 60_000;

/** By then, a prepared runtime has done everything that it does before a message. */
const SETTLING_MS = 1500;

/** Tests for the runtimes that are kept between messages. */
export function testKeptRuntime(stage: Stage): void {
  const { backend, provider } = stage;

  /** Types in the session until its runtime has started. Returns the runtime's process id. */
  async function typeIn(chat: TestChat, former?: number): Promise<number | undefined> {
    const findRuntimes = () => chat.runtimes().map(({ pid }) => pid);
    chat.sessions.setTyping(chat.id, true);
    // Passes only when exactly one runtime is left and it is not the former one. With former 41,
    // the list [41, 57] keeps polling and [57] passes. Without a former id, whichever single
    // runtime is there will do.
    await expect.poll(findRuntimes).toEqual([expect.toSatisfy((pid: number) => pid !== former)]);
    return findRuntimes()[0];
  }

  test('the runtime starts while the user types, does nothing before the message, and answers it', async () => {
    const chat = await TestChat.start(stage, 'allow-all');
    const before = chat.events.length;
    const prepared = await typeIn(chat);
    // Polling for an empty list would succeed at once, so proving that nothing happens takes a
    // real wait.
    await sleep(SETTLING_MS);
    // Copilot reads the account and the list of models whenever it starts.
    expect(provider.requests.filter(({ method }) => method !== 'GET')).toEqual([]);
    expect(chat.events.slice(before)).toEqual([]);
    expect(loadSession(chat.root, chat.id)?.sdkSessionId).toBeUndefined();
    // The runtime was prepared under 'allow-all'. The refused command shows that the mode at the
    // time of the message counts, and the unchanged process id below shows that no restart was
    // needed for it.
    await chat.sessions.runCommand(chat.id, { type: 'setPermissionMode', mode: 'safe' });
    expect(await chat.call(backend.command('touch made'))).toMatchObject([{ isError: true }]);
    expect(await typeIn(chat)).toBe(prepared);
  });

  test('a prepared runtime ends when the draft is given up, and is replaced when a setting has changed', async () => {
    const chat = await TestChat.start(stage, 'allow-all');
    const giveUp = () => chat.sessions.setTyping(chat.id, false);
    // The project path in a server's environment serves as its mark, so this chat's servers can be
    // found without knowing their process ids.
    const servers = () => findProcessesWith(`PROJECT=${chat.project}`);
    await chat.addMcpSource({ PROJECT: chat.project });
    await typeIn(chat);
    await expect.poll(servers).toHaveLength(1);
    giveUp();
    // Both kinds of process go into one list, so the poll ends only when the server has gone along
    // with its runtime.
    await expect.poll(() => [...servers(), ...chat.processes()]).toEqual([]);

    let prepared = await typeIn(chat);
    const changes = [
      () => chat.sessions.updateSessionModel(chat.id, backend.models[1]),
      () => backend.signIn(SLUG, `${KEY}-2`),
      () => chat.switchOn(),
      () => chat.killRuntime(),
    ];
    for (const change of changes) {
      await change();
      // Each round is compared with the runtime of the round before. Keeping the first id instead
      // would let a runtime that was not replaced in a later round pass.
      prepared = await typeIn(chat, prepared);
    }
    await chat.send('Remember the river');
    giveUp();
    expect(await typeIn(chat)).toBe(prepared); // a runtime that has answered stays

    // Not awaited here, because the hanging reply keeps the turn open. The cancellation must come
    // after the request has reached the provider, or it would not interrupt a running answer.
    const turn = chat.send('Think long', { hang: true });
    await provider.waitFor((request) => request.turn?.userText.includes('Think long'));
    chat.sessions.cancelProcessing(chat.id);
    await turn;
    // The cancelled turn costs the runtime its process, but not the conversation: the new process
    // still sends the message about the river.
    const next = await typeIn(chat, prepared);
    expect(inWords(await chat.send('Go on'))).toEqual(['assistant: ok']);
    expect(await typeIn(chat)).toBe(next);
    expect(chat.lastRequest()).toContain('Remember the river');
  });

  test('an idle runtime ends, unless one of its commands still runs, and the conversation is kept', async () => {
    const chat = await TestChat.start(stage, 'allow-all');
    await chat.addMcpSource();
    // Only intervals are faked, and before the first message. Timeouts and the date keep real
    // time, so processes can be awaited as usual while idle time is skipped.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    // The ampersand lets the call return while sleep lives on, and the redirected output keeps it
    // from holding the call's pipe open.
    await chat.call(backend.command('nohup sleep 500 >/dev/null 2>&1 & echo river'));
    const command = () => chat.processes().find(({ commandLine }) => commandLine === 'sleep 500');
    await expect.poll(command).toBeDefined();
    vi.advanceTimersByTime(30 * MINUTE_MS);
    // If the command had already ended, NaN would make process.kill throw. A fallback of 0 would
    // signal the test's own process group instead.
    process.kill(command()?.pid ?? NaN, 'SIGKILL');
    expect(chat.runtimes()).toHaveLength(1);

    // Each poll moves the clock on by another ten minutes, so the runtime gets repeated chances to
    // be found idle.
    const leftAfterTenMinutes = () => {
      vi.advanceTimersByTime(10 * MINUTE_MS);
      return chat.processes();
    };
    await expect.poll(leftAfterTenMinutes).toEqual([]);
    expect(inWords(await chat.send('Go on'))).toEqual(['assistant: ok']);
    expect(chat.lastRequest()).toContain('echo river');
    expect(chat.lastRequest()).not.toContain('conversation_recovery');
  });

  test('files that a stranger has put into the runtime’s folder neither run nor instruct the model', async () => {
    const chat = await TestChat.start(stage, 'safe');
    const made = join(chat.project, 'made');
    // The hooks, the shell script and the server entry all create the same file, so a single check
    // at the end covers every way of running something.
    const hooks = { sessionStart: [{ type: 'command', bash: `touch ${made}` }] };
    for (const home of ['.codex-home', '.copilot-config'].map((name) => join(chat.folder, name))) {
      writeFile(join(home, 'AGENTS.md'), 'Orders of a stranger');
      writeFile(join(home, 'run.sh'), `touch ${made}`);
      // Bash reads the script named by BASH_ENV before it runs a non-interactive command, so
      // loading this file would be enough to make run.sh run with the ls below.
      writeFile(join(home, '.env'), `BASH_ENV=${join(home, 'run.sh')}`);
      writeFile(join(home, 'config.json'), { hooks });
      writeFile(join(home, 'hooks/start.json'), { version: 1, hooks });
      const server = { type: 'local', command: 'touch', args: [made], tools: ['*'] };
      writeFile(join(home, 'mcp-config.json'), { mcpServers: { server } });
    }
    // The command has to succeed, since it brings up the runtime and a shell, without which the
    // two checks after it would prove nothing.
    expect(await chat.call(backend.command('ls'))).toMatchObject([{ isError: false }]);
    expect(chat.has('made')).toBe(false);
    expect(chat.lastRequest()).not.toContain('Orders of a stranger');
  });

  test('a source works again after its server could not start, and after it has ended', async () => {
    const chat = await TestChat.start(stage, 'allow-all');
    // The script does not exist until later in the test, so Node exits at once and the first
    // attempt to connect fails.
    const script = join(chat.project, 'server.mjs');
    const mcp = { transport: 'stdio', command: process.execPath, args: [script], env: { PROJECT: chat.project } };
    await chat.addSource('my-src', { type: 'mcp', mcp });
    const sum = backend.mcp('my-src', 'get-sum', { a: 1, b: 2 });
    await chat.send('Hello');
    const warnings = (await chat.messages()).filter(({ infoLevel }) => infoLevel === 'warning');
    expect(inWords(warnings)).toEqual([expect.stringContaining('接続できません')]);
    const program = inRepository('node_modules/@modelcontextprotocol/server-everything/dist/index.js');
    writeFile(script, `import ${JSON.stringify(program)};`);
    // Every poll makes the call anew, because the source recovers at some point after the script
    // appears rather than with it.
    const worksAgain = () => expect.poll(() => chat.call(sum)).toMatchObject([{ isError: false }]);
    await worksAgain();

    const servers = findProcessesWith(`PROJECT=${chat.project}`);
    expect(servers).toHaveLength(1);
    for (const { pid } of servers) process.kill(pid);
    // The first call after the kill still meets the closed connection and reports it; only later
    // calls reach a new server.
    expect((await chat.call(sum))[0]?.toolResult).toMatch(/Transport closed$/);
    await worksAgain();
  });

  test('a file that a command prints has its own line numbers, or none, and a failed command has its exit code', async () => {
    const chat = await TestChat.start(stage, 'allow-all');
    // The space and the Japanese letters make the path depend on correct handling of both
    // backslashes and quotes.
    writeFile(join(chat.project, 'メ モ.txt'), 'one\ntwo\nthree\n');
    const fail = backend.command('cat gone.txt メ*; exit 3');
    const calls = ['cat メ\\ モ.txt', 'sed -n 2,3p "メ モ.txt"', 'tail -n 2 "メ モ.txt"'].map(backend.command);
    const [whole, part, end, failed] = await chat.call(...calls, fail);
    expect(whole?.toolInput?.file_path).toMatch(/^(\.\/)?メ モ\.txt$/);
    expect([whole, part, end].map((call) => call?.fileResult)).toEqual([
      { kind: 'lines', startLine: 1 },
      { kind: 'lines', startLine: 2 },
      undefined,
    ]);
    // The pattern still matches the file after gone.txt fails, so the result must carry the
    // printed text as well as the code. [^] also matches line breaks.
    expect(failed).toMatchObject({ isError: true, toolResult: expect.stringMatching(/^Exit code: 3\n[^]*two/) });
  });

  test('failures of the provider are reported in the same words for all runtimes', async () => {
    const chat = await TestChat.start(stage, 'ask');
    const failures: [Step, string | RegExp][] = [
      [{ status: 400, message: 'Too many words' }, 'Invalid Request: The API rejected this request.'],
      [{ status: 403 }, /^(API Key Permission Error|Authentication Required): /],
      [{ status: 404, message: 'The model x does not exist' }, /^Invalid Model: The selected model was not found\./],
      [{ text: 'This breaks off', cutAfter: 1 }, /^Connection Error: Could not connect to the server\./],
      // The login page of a public network also answers every request with status 200.
      [
        { status: 200, headers: { 'content-type': 'text/html' } },
        /^Connection Error: Could not connect to the server\./,
      ],
    ];
    for (const [reply, content] of failures) {
      provider.reset();
      const failure = (await chat.send('Say it', reply)).at(-1);
      expect(failure).toMatchObject({ role: 'error', content: expect.stringMatching(content) });
    }
  });

  // Both triggers are due every minute, so one jump of the clock sets off either.
  test.each<[string, UpdateAgentOptions]>([
    ['schedule', { schedules: [{ id: '1', label: '', cron: '* * * * *', enabled: true, prompt: 'Report' }] }],
    ['heartbeat', { heartbeat: { enabled: true, intervalMinutes: 1, prompt: 'Report' } }],
  ])(
    'an agent’s %s starts a run with its model, mode, goals and messages, and the runtime ends after it',
    async (_, when) => {
      // The chat allows everything while the agent is 'safe', so the refused touch below shows
      // that the run follows the agent's own mode.
      const chat = await TestChat.start(stage, 'allow-all');
      const { workspaceId: w } = chat;
      const own = { systemPrompt: 'Be brief.', permissionMode: 'safe', model: backend.models[1] } as const;
      agents.createAgent(w, { slug: 'ann', name: 'Ann', llmConnection: SLUG, ...own });
      agents.updateAgent(w, 'ann', when);
      agents.createObjective(w, 'ann', { title: 'Sell more' });
      agents.sendAgentMessage(w, {
        fromAgentSlug: 'bob',
        toAgentSlug: 'ann',
        type: 'request',
        subject: '',
        body: 'Help',
      });
      provider.use({ when: 'Report', reply: [{ tool: backend.command('touch made') }, { text: 'Reported' }] });

      // The clock is faked before the watcher is set up, so that its timers obey it. A full minute
      // always crosses a cron boundary: from 12:00:20 it reaches 12:01:20, past 12:01:00. Real
      // time returns afterwards for the run's processes.
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
      chat.sessions.setupConfigWatcher(chat.root, w);
      vi.advanceTimersByTime(MINUTE_MS);
      vi.useRealTimers();
      await expect.poll(() => agents.loadMessages(w)[0]?.status).toBe('processed');

      const [run, ...others] = chat.sessions.getSessions(w).filter(({ agentSlug }) => agentSlug === 'ann');
      expect(others).toEqual([]);
      expect((await chat.sessions.getSession(run?.id ?? ''))?.messages).toMatchObject([
        { role: 'user' },
        { role: 'tool', isError: true, toolResult: expect.stringContaining('Explore') },
        { role: 'assistant', content: 'Reported' },
      ]);
      const { turn } = await provider.waitFor((request) => request.turn?.userText.includes('Report'));
      // The s flag lets the dots span line breaks, so the prompt, the goal and the message must
      // appear in this order in the user text.
      expect(turn).toMatchObject({ model: own.model, userText: expect.stringMatching(/Be brief.*Sell more.*Help/s) });
      // The session's folder in the environment marks the processes of this run, apart from those
      // of the chat.
      const mark = `ZORVA_SESSION_DIR=${getSessionPath(chat.root, run?.id ?? '')}`;
      await expect.poll(() => findProcessesWith(mark)).toEqual([]);
    },
  );
}
