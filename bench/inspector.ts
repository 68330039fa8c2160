import { on, once } from 'node:events';
import { createServer } from 'node:net';
import { WebSocket } from 'ws';
import { atEnd } from './endings.ts';

/** Connects to a Node process as a debugger does, in order to examine its memory. */
export class Inspector {
  readonly #socket: WebSocket;
  #lastId = 0;

  /** Returns the flags for Node's command line, and a function that connects to the process after its start. */
  static async prepare() {
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = server.address();
    await once(server.close(), 'close');
    const host = `127.0.0.1:${typeof address === 'object' ? address?.port : address}`;
    return {
      flags: [`--inspect=${host}`, '--inspect-publish-uid=http'],
      async connect() {
        const [target] = JSON.parse(await (await fetch(`http://${host}/json`)).text());
        const socket = new WebSocket(target.webSocketDebuggerUrl);
        // Closes the connection, because Node does not end while a debugger is connected.
        atEnd(() => socket.terminate());
        await once(socket, 'open');
        return new Inspector(socket);
      },
    };
  }

  private constructor(socket: WebSocket) {
    this.#socket = socket;
  }

  async send(method: string, params: object = {}) {
    const id = ++this.#lastId;
    this.#socket.send(JSON.stringify({ id, method, params }));
    for await (const [data] of on(this.#socket, 'message')) {
      const answer = JSON.parse(String(data));
      if (answer.id !== id) continue;
      const failure = answer.error ?? answer.result.exceptionDetails;
      if (failure) throw new Error(`${method} failed: ${JSON.stringify(failure)}`);
      return answer.result;
    }
  }

  async evaluate(expression: string): Promise<number> {
    return (await this.send('Runtime.evaluate', { expression })).result.value;
  }

  /**
   * Calls `measure` for every existing object that inherits from `prototype`, and returns the sum of the results. Both
   * arguments are source text.
   */
  async sumOver(prototype: string, measure: string): Promise<number> {
    const objectGroup = 'measured';
    const found = await this.send('Runtime.evaluate', {
      expression: prototype,
      includeCommandLineAPI: true,
      objectGroup,
    });
    const { objects } = await this.send('Runtime.queryObjects', {
      prototypeObjectId: found.result.objectId,
      objectGroup,
    });
    const { result } = await this.send('Runtime.callFunctionOn', {
      objectId: objects.objectId,
      functionDeclaration: `function () { return this.map(${measure}).reduce((sum, value) => sum + value, 0); }`,
    });
    // Releases the objects, because the debugger would keep them in memory.
    await this.send('Runtime.releaseObjectGroup', { objectGroup });
    return result.value;
  }
}
