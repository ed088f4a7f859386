import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';

/** Opens a port before its server exists, and queues early connections. */
export class PortListener {
  readonly port: Promise<number>;
  #server: Server;
  #waiting: Socket[] = [];
  #serve: ((socket: Socket) => void) | undefined;

  constructor() {
    this.#server = createServer((socket) => {
      if (this.#serve) this.#serve(socket);
      else this.#waiting.push(socket);
    });
    this.port = new Promise((resolve, reject) => {
      this.#server.once('error', reject);
      this.#server.listen(0, '127.0.0.1', () => {
        resolve((this.#server.address() as AddressInfo).port);
      });
    });
  }

  serve(serve: (socket: Socket) => void): void {
    this.#serve = serve;
    for (const socket of this.#waiting) serve(socket);
    this.#waiting = [];
  }

  close(): void {
    this.#server.close();
  }
}
