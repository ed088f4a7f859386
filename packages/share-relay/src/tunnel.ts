// Many byte streams over one WebSocket. A frame is a type byte, a 32-bit stream id and a payload.
// Each stream has its own send window, so a slow visitor neither stalls the others nor fills memory.
import { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';

const OPEN = 1;
const DATA = 2;
const CREDIT = 3;
const CLOSE = 4;

const HEADER_BYTES = 5;
const MAX_PAYLOAD_BYTES = 64 * 1024;
const WINDOW_BYTES = 256 * 1024;
/** More than the windows of all streams of an honest peer. */
const MAX_UNSENT_BYTES = 600 * WINDOW_BYTES;
const HEARTBEAT_MS = 20_000;

export const MAX_FRAME_BYTES = HEADER_BYTES + MAX_PAYLOAD_BYTES;

type SendFrame = (type: number, payload?: Buffer) => void;

/** Streams are never half open: ending or destroying one closes it on both sides. */
class TunnelStream extends Duplex {
  readonly #send: SendFrame;
  #sendWindow = WINDOW_BYTES;
  #uncreditedBytes = 0;
  #blockedWrite: (() => void) | undefined;
  #isPeerClosed = false;

  constructor(send: SendFrame) {
    super();
    this.#send = send;
    this.once('end', () => this.destroy());
    // The reason for a destruction is for whoever listens; it must not end the process.
    this.on('error', () => {});
  }

  /** For the tunnel: a frame of the peer. */
  receive(type: number, payload: Buffer): void {
    if (this.#isPeerClosed) return;
    if (type === DATA) {
      this.#uncreditedBytes += payload.length;
      if (this.#uncreditedBytes > WINDOW_BYTES) this.destroy(new Error('tunnel: window exceeded'));
      else if (payload.length > 0) this.push(payload);
      return;
    }
    if (type === CLOSE) {
      this.#isPeerClosed = true;
      this.push(null);
    } else if (payload.length === 4) {
      this.#sendWindow += payload.readUInt32BE();
    }
    const write = this.#blockedWrite;
    this.#blockedWrite = undefined;
    write?.();
  }

  override _read(): void {
    if (this.#uncreditedBytes < WINDOW_BYTES / 2) return;
    const credit = Buffer.alloc(4);
    credit.writeUInt32BE(this.#uncreditedBytes);
    this.#uncreditedBytes = 0;
    this.#send(CREDIT, credit);
  }

  override _write(chunk: Buffer, encoding: BufferEncoding, done: () => void): void {
    let rest = chunk;
    while (rest.length > 0 && !this.#isPeerClosed) {
      if (this.#sendWindow === 0) {
        this.#blockedWrite = () => this._write(rest, encoding, done);
        return;
      }
      const size = Math.min(rest.length, this.#sendWindow, MAX_PAYLOAD_BYTES);
      this.#send(DATA, rest.subarray(0, size));
      this.#sendWindow -= size;
      rest = rest.subarray(size);
    }
    done();
  }

  override _final(done: () => void): void {
    done();
    this.destroy();
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    if (!this.#isPeerClosed) this.#send(CLOSE);
    done(error);
  }
}

export class Tunnel {
  readonly #socket: WebSocket;
  readonly #streams = new Map<number, TunnelStream>();
  readonly #onStream: ((stream: TunnelStream) => void) | undefined;
  #lastId = 0;

  /** Without `onStream` the peer may not open streams. */
  constructor(socket: WebSocket, onStream?: (stream: TunnelStream) => void) {
    this.#socket = socket;
    this.#onStream = onStream;
    keepAlive(socket);
    socket.on('message', (frame: Buffer, isBinary) => this.#receive(frame, isBinary));
    socket.on('error', () => this.close());
    socket.once('close', () => this.close());
  }

  open(): TunnelStream {
    this.#lastId = (this.#lastId + 1) >>> 0;
    this.#send(this.#lastId, OPEN);
    return this.#addStream(this.#lastId);
  }

  close(): void {
    this.#socket.terminate();
    for (const stream of this.#streams.values()) stream.destroy();
  }

  #receive(frame: Buffer, isBinary: boolean): void {
    const type = frame[0] ?? 0;
    if (!isBinary || frame.length < HEADER_BYTES || type < OPEN || type > CLOSE) {
      this.close();
      return;
    }
    const id = frame.readUInt32BE(1);
    if (type !== OPEN) this.#streams.get(id)?.receive(type, frame.subarray(HEADER_BYTES));
    else if (this.#onStream && !this.#streams.has(id)) this.#onStream(this.#addStream(id));
    else this.close();
  }

  #addStream(id: number): TunnelStream {
    const stream = new TunnelStream((type, payload) => this.#send(id, type, payload));
    this.#streams.set(id, stream);
    stream.once('close', () => this.#streams.delete(id));
    return stream;
  }

  #send(id: number, type: number, payload?: Buffer): void {
    const frame = Buffer.allocUnsafe(HEADER_BYTES + (payload?.length ?? 0));
    frame[0] = type;
    frame.writeUInt32BE(id, 1);
    payload?.copy(frame, HEADER_BYTES);
    this.#socket.send(frame);
    if (this.#socket.bufferedAmount > MAX_UNSENT_BYTES) this.#socket.terminate();
  }
}

/** Terminates a socket whose peer has vanished without closing it. */
export function keepAlive(socket: WebSocket): void {
  let isAlive = true;
  const markAlive = () => {
    isAlive = true;
  };
  const timer = setInterval(() => {
    if (!isAlive) return socket.terminate();
    isAlive = false;
    socket.ping();
  }, HEARTBEAT_MS).unref();
  socket.on('pong', markAlive).on('message', markAlive);
  socket.once('close', () => clearInterval(timer));
}
