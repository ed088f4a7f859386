// Looks into the main process through Node's inspector.
import { once } from 'node:events';
import { type OpenDesktop, waitFor } from '../../testing/desktop-driver.ts';

/** Lets the inspector choose a free port when a signal starts it. */
export const inspectorEnv = { NODE_OPTIONS: '--inspect-port=0' };

interface Reply {
  result: { objectId?: string; value?: number };
  objects: { objectId: string };
}

export type Inspector = Awaited<ReturnType<typeof attachInspector>>;

export async function attachInspector({ program, output }: OpenDesktop) {
  program.kill('SIGUSR1');
  const findUrl = () => /Debugger listening on (\S+)\s/.exec(output())?.[1];
  const socket = new WebSocket(await waitFor(program, findUrl, 'the inspector'));
  await once(socket, 'open');

  /** No domain is enabled, so the next message is the reply. */
  async function call(method: string, params = {}): Promise<Reply> {
    socket.send(JSON.stringify({ id: 1, method, params }));
    const [{ data }] = await once(socket, 'message');
    return JSON.parse(data).result;
  }
  const evaluate = async (expression: string) =>
    (await call('Runtime.evaluate', { expression, objectGroup: 'bench' })).result;
  const readNumber = async (expression: string) => Number((await evaluate(expression)).value);

  async function countListeners(): Promise<number> {
    const prototype = await evaluate("process.getBuiltinModule('events').prototype");
    const { objects } = await call('Runtime.queryObjects', {
      prototypeObjectId: prototype.objectId,
      objectGroup: 'bench',
    });
    const { result } = await call('Runtime.callFunctionOn', {
      objectId: objects.objectId,
      functionDeclaration:
        'function () { return this.flatMap((one) => Object.values(one._events ?? {}).flat()).filter(Boolean).length }',
    });
    await call('Runtime.releaseObjectGroup', { objectGroup: 'bench' });
    return Number(result.value);
  }

  return {
    readNumber,
    countListeners,
    collectGarbage: () => call('HeapProfiler.collectGarbage'),
    close: () => socket.close(),
  };
}
