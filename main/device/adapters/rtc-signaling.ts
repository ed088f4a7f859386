// Carries a session's descriptions over TCP: one JSON line each way, candidates included.
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { rtcDescription } from '../../../contracts/app-bridge/actions/devices.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  type Destination,
  destinationAt,
  requireNetworkGrant,
  screenDestination,
} from '../destinations.ts';
import { type DeviceCall, lanInterface } from '../device-call.ts';
import { isLanAddress } from '../listen-servers.ts';
import { mdnsResponder } from './mdns.ts';
import { type Description, PIN_TTL_MS, type RtcSession } from './rtc-session.ts';

const type = 'kivostrell-rtc';
const maxLineLength = 65_536;

/** Offers the session until a peer answers or its PIN expires. Returns the port. */
export async function offerSession(session: RtcSession, isAdvertised: boolean): Promise<number> {
  const answered = new AbortController();
  const signal = AbortSignal.any([answered.signal, pairingSignal(session)]);
  const server = createServer((socket) => {
    socket.on('error', () => {});
    if (!isLanAddress(socket.remoteAddress ?? '')) return socket.destroy();
    const exchange = async () => {
      socket.write(`${JSON.stringify(await session.exchange())}\n`);
      const answer = await readDescription(socket, signal);
      signal.throwIfAborted();
      await session.exchange(answer);
      answered.abort();
    };
    void exchange()
      .catch((error) => !signal.aborted && reportFailure(session, error))
      .finally(() => socket.destroy());
  });
  server.maxConnections = 8;
  await once(server.listen({ port: 0, host: lanInterface() ?? '0.0.0.0', signal }), 'listening', {
    signal,
  });
  const { port } = server.address() as AddressInfo;
  if (isAdvertised) {
    const { sessionId, peer = sessionId } = session.info;
    // Nothing derived from the PIN is advertised: a million guesses take seconds.
    const service = (await mdnsResponder.load()).publish({
      name: peer,
      type,
      port,
      txt: { sessionId },
    });
    if (signal.aborted) service.stop();
    signal.addEventListener('abort', () => service.stop());
  }
  return port;
}

/** Without a destination, looks for the peer's advertisement. Failures become an "error" event. */
export async function answerSession(session: RtcSession, call: DeviceCall, given?: Destination) {
  const signal = pairingSignal(session);
  try {
    const destination = given ?? (await findOffer(session.info.peer, signal));
    screenDestination(call, destination);
    await requireNetworkGrant(call, destination);
    const socket = connect({ host: destination.address, port: destination.port, signal });
    socket.on('error', () => {});
    socket.end(
      `${JSON.stringify(await session.exchange(await readDescription(socket, signal)))}\n`,
    );
  } catch (error) {
    reportFailure(session, error);
  }
}

const pairingSignal = ({ life }: RtcSession) => {
  const expiry = new AbortController();
  setTimeout(() => expiry.abort(new Error('No peer was found in time')), PIN_TTL_MS).unref();
  return AbortSignal.any([life.signal, expiry.signal]);
};

const reportFailure = (session: RtcSession, error: unknown) =>
  session.emit('error', { error: messageOf(error) });

async function findOffer(peer: string | undefined, signal: AbortSignal): Promise<Destination> {
  const browser = (await mdnsResponder.load()).find({ type });
  return new Promise<Destination>((resolve, reject) => {
    signal.throwIfAborted();
    signal.addEventListener('abort', () => reject(signal.reason));
    browser.on('up', ({ name, port, referer }) => {
      if (name === peer && referer) resolve(destinationAt('tcp', referer.address, port));
    });
  }).finally(() => browser.stop());
}

function readDescription(socket: Socket, signal: AbortSignal): Promise<Description> {
  return new Promise<string>((resolve, reject) => {
    let text = '';
    signal.addEventListener('abort', () => reject(signal.reason));
    socket.on('error', reject).on('close', () => reject(new Error('The peer hung up')));
    socket.setEncoding('utf8').on('data', (chunk) => {
      text += chunk;
      if (text.includes('\n')) resolve(text);
      if (text.length > maxLineLength) socket.destroy();
    });
  }).then((line) => {
    const { data } = rtcDescription.safeParse(parseJson(line));
    if (!data) throw new Error('The peer sent no valid description');
    return data;
  });
}
