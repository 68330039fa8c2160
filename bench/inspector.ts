import { on, once } from 'node:events';
import { createServer } from 'node:net';
import { WebSocket } from 'ws';
import { atEnd } from './endings.ts';

/** Looks into a Node process from outside, as a debugger does. */
export class Inspector {
  readonly #socket: WebSocket;
  #lastId = 0;

  /** `flags` are for Node's command line; `connect` works once the process runs. */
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
        atEnd(() => socket.terminate()); // Node does not end while a debugger listens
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

  /** Adds up `measure`, the text of a function, over all living objects that inherit from `prototype`. */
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
    await this.send('Runtime.releaseObjectGroup', { objectGroup }); // or the looking would keep them alive
    return result.value;
  }
}
