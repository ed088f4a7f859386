// The servers of the share benchmark. Each runs in a process of its own, as it would in real use.
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { startRelay } from '@kivostrell/share-relay/relay';
import { WebSocketServer } from 'ws';
import { callAsShell } from '../../testing/shell-caller.ts';

const roles: Record<string, (argument: string) => Promise<unknown>> = {
  relay: async () => (await startRelay()).tunnelUrl,

  /** The share host behind its real channels. Answers a message with its longest block since the last. */
  async host(tunnelUrl) {
    process.env.KIVOSTRELL_SHARE_TUNNEL_URL = tunnelUrl;
    (await import('../../main/share/entry.ts')).start();
    const share = await callAsShell('share:register-app', 'app.local.bench');
    const delays = monitorEventLoopDelay({ resolution: 5 });
    delays.enable();
    process.on('message', () => {
      process.send?.(delays.max / 1e6);
      delays.reset();
    });
    return share;
  },

  async echo() {
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
    server.on('connection', (socket) =>
      socket.on('message', (data) => socket.send(data, { binary: false })),
    );
    await once(server, 'listening');
    return (server.address() as AddressInfo).port;
  },

  async proxy(port) {
    const server = createServer({ noDelay: true }, (socket) => {
      const target = connect({ host: '127.0.0.1', port: Number(port), noDelay: true });
      socket.pipe(target).pipe(socket);
      for (const end of [socket, target]) end.on('error', () => {});
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    return (server.address() as AddressInfo).port;
  },
};

process.on('disconnect', () => process.exit());
const [role = '', argument = ''] = process.argv.slice(2);
process.send?.(await roles[role]?.(argument));
