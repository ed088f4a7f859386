// Carries a visitor's WebSocket to the host: a header line, then one line per message.
import type { IncomingMessage } from 'node:http';
import { StringDecoder } from 'node:string_decoder';
import type { WebSocket } from 'ws';
import type { Share } from './directory.ts';
import { randomToken } from './keys.ts';
import {
  CLOSE_REPLACED,
  MAX_MESSAGE_BYTES,
  RPC_STREAM_MARKER,
  SHARE_SUBPROTOCOL_PREFIX,
  safeEqual,
} from './protocol.ts';
import { keepAlive, type Tunnel } from './tunnel.ts';

/** A reply may repeat a whole message, and more. */
const MAX_REPLY_LENGTH = 4 * MAX_MESSAGE_BYTES;
const MAX_UNSENT_BYTES = 256 * 1024;
const CLOSE_UNSUPPORTED_DATA = 1003;
const newline = Buffer.from('\n');

/** The visitor's id, or undefined when the subprotocols do not carry the share's token. */
export function admitVisitor({ headers }: IncomingMessage, share: Share): string | undefined {
  const offered = (headers['sec-websocket-protocol'] ?? '').split(',').map((one) => one.trim());
  const tokenEntry = SHARE_SUBPROTOCOL_PREFIX + Buffer.from(share.shareToken).toString('base64url');
  if (!offered.some((entry) => safeEqual(entry, tokenEntry))) return undefined;
  return offered.find((entry) => /^vid\.[\w-]{8,32}$/.test(entry)) ?? randomToken();
}

export function connectVisitor(
  socket: WebSocket,
  { share, tunnel, sessionId }: { share: Share; tunnel: Tunnel; sessionId: string },
): void {
  share.visitors.get(sessionId)?.emit('replaced');
  share.visitors.set(sessionId, socket);
  const stream = tunnel.open();
  stream.write(`${RPC_STREAM_MARKER}${sessionId} ${share.shortcode}\n`);

  const close = (code?: number) => {
    if (share.visitors.get(sessionId) === socket) share.visitors.delete(sessionId);
    stream.destroy();
    // A paused socket would never read the peer's half of the closing handshake.
    socket.resume();
    socket.close(code);
  };
  keepAlive(socket);
  socket.on('replaced', () => close(CLOSE_REPLACED));
  socket.on('error', () => close());
  socket.on('close', () => close());
  stream.on('close', () => close());

  socket.on('message', (message: Buffer, isBinary) => {
    if (isBinary || message.includes(newline)) close(CLOSE_UNSUPPORTED_DATA);
    else if (!stream.destroyed && !stream.write(Buffer.concat([message, newline]))) socket.pause();
  });
  stream.on('drain', () => socket.resume());

  const decoder = new StringDecoder();
  let partialLine = '';
  const resumeWhenSent = () => socket.bufferedAmount <= MAX_UNSENT_BYTES && stream.resume();
  stream.on('data', (chunk: Buffer) => {
    const lines = decoder.write(chunk).split('\n');
    lines[0] = partialLine + lines[0];
    partialLine = lines.pop() ?? '';
    for (const line of lines) socket.send(line, resumeWhenSent);
    if (partialLine.length > MAX_REPLY_LENGTH) close();
    else if (lines.length > 0 && socket.bufferedAmount > MAX_UNSENT_BYTES) stream.pause();
  });
}
