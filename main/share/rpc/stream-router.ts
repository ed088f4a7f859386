// Tells a relay stream that carries RPC from one that carries HTTP, and splits the former into lines.
import type { Duplex } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { RPC_STREAM_MARKER } from '@kivostrell/share-relay/protocol';
import { tellLatestCopy } from './announcements.ts';
import { hasTimeLeft, spendTime, waitForSlice } from './time-slice.ts';
import { forgetReplies, limitUnreadReplies } from './unread-replies.ts';
import { type RpcDispatchDeps, VisitorSession } from './visitor-session.ts';

const HEADER_TIMEOUT_MS = 5000;
const LINE_BUFFER_MAX = 4 * 1024 * 1024;
/** Enough for the header and the PIN: what a visitor may make the desktop read before that. */
const LINE_BEFORE_PIN_MAX = 4 * 1024;

/** `httpFallback` gets the stream from its first byte, and must start reading it at once. */
export function routeIncomingStream(
  stream: Duplex,
  deps: RpcDispatchDeps,
  httpFallback: (stream: Duplex) => void,
): void {
  const timer = setTimeout(() => abort(stream, 'header timeout'), HEADER_TIMEOUT_MS);
  stream.once('close', () => clearTimeout(timer));
  let peeked = Buffer.alloc(0);
  stream.on('data', function peek(chunk: Buffer) {
    peeked = Buffer.concat([peeked, chunk]);
    if (peeked.length < RPC_STREAM_MARKER.length) return;
    clearTimeout(timer);
    stream.off('data', peek);
    if (peeked.toString('latin1', 0, RPC_STREAM_MARKER.length) === RPC_STREAM_MARKER) {
      dispatchRpcStream(stream, peeked, deps);
    } else {
      stream.pause().unshift(peeked);
      httpFallback(stream);
    }
  });
}

function dispatchRpcStream(stream: Duplex, preamble: Buffer, deps: RpcDispatchDeps): void {
  const decoder = new StringDecoder();
  const lines: string[] = [];
  let partialLine = '';
  let session: VisitorSession | undefined;
  /** Rounded, so that ordinary visitors take turns. */
  let usedMs = 0;
  const isTooLong = (line: string) => !session?.isAdmitted && line.length > LINE_BEFORE_PIN_MAX;

  const receive = (chunk: Buffer) => {
    const parts = decoder.write(chunk).split('\n');
    parts[0] = partialLine + parts[0];
    if (parts[0].length > LINE_BUFFER_MAX) return abort(stream, 'line buffer overflow');
    partialLine = parts.pop() ?? '';
    for (const line of parts) if (line !== '') lines.push(line);
    consume();
  };

  // Nothing more is read while lines wait, be it for their turn or for a visitor who does not read.
  // The last calls of a visitor who has left still run; those after a violation do not.
  const consume = () => {
    while (lines.length > 0 && !stream.errored) {
      if (stream.writableNeedDrain) return void stream.pause();
      if (!hasTimeLeft()) {
        stream.pause();
        return waitForSlice(consume, usedMs);
      }
      const line = lines.shift() ?? '';
      if (isTooLong(line)) return abort(stream, 'long line before the PIN');
      const tookMs = spendTime(() => {
        if (session) session.handleEnvelope(line);
        else session = acceptHeader(line, stream, deps);
      });
      usedMs += Math.floor(tookMs / 10) * 10;
      limitUnreadReplies(stream);
    }
    if (isTooLong(partialLine)) return abort(stream, 'long line before the PIN');
    stream.resume();
  };

  stream.on('data', receive).on('drain', consume);
  stream.once('close', () => forgetReplies(stream));
  receive(preamble);
}

function acceptHeader(line: string, stream: Duplex, deps: RpcDispatchDeps) {
  const [, sessionId, shortcode] = line.trim().split(/\s+/);
  // A colon could make one session's namespace overlap another's.
  if (!sessionId || !shortcode || sessionId.includes(':')) {
    return void abort(stream, 'malformed header');
  }
  const share = deps.findShare(shortcode);
  if (!share) return void abort(stream, `unknown shortcode ${shortcode}`);
  if (!stream.destroyed) share.visitors.add(stream);
  stream.once('close', () => share.visitors.delete(stream));
  // The page may have been offline during a merge.
  tellLatestCopy(stream, share);
  return new VisitorSession(stream, share, sessionId, deps);
}

function abort(stream: Duplex, reason: string): void {
  stream.destroy(new Error(`rpc-dispatch: ${reason}`));
}
