// WebRTC sessions with machines on the LAN. No STUN or TURN server is ever configured.
import type { rtcActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import { destinationAt, requireNetworkGrant, resolveDestination } from '../destinations.ts';
import {
  type DeviceCall,
  type DeviceHandlers,
  lanInterface,
  loadLibrary,
  requireCapability,
  toBuffer,
} from '../device-call.ts';
import { Handles } from '../handles.ts';
import { RtcSession } from './rtc-session.ts';
import { answerSession, offerSession } from './rtc-signaling.ts';

const MAX_SESSIONS_PER_APP = 4;
const anyLanPeer = destinationAt('udp', 'webrtc', 0, 'private');
const sessions = new Handles<RtcSession>();

export const rtcHandlers: DeviceHandlers<typeof rtcActions> = {
  async 'rtc.session.create'({ tcpTarget, ...params }, call) {
    const { mode, transport, peer } = params;
    if (mode === 'answer' && !peer) throw new DeviceError('INVALID_ARGS', 'An answer needs a peer');
    const { PeerConnection } = await loadLibrary('WebRTC', () => import('node-datachannel'));
    await requireNetworkGrant(call, anyLanPeer, {
      en: 'open a WebRTC session with a device on your local network',
      zh: '与局域网中的设备建立 WebRTC 会话',
    });
    const destination =
      tcpTarget && (await resolveDestination('tcp', tcpTarget.host, tcpTarget.port));
    if (sessions.listOf(call.appId).length >= MAX_SESSIONS_PER_APP) {
      throw new DeviceError(
        'SESSION_LIMIT',
        `App already owns ${MAX_SESSIONS_PER_APP} active RTC sessions`,
        {
          retryable: true,
          nextActions: ['Close an existing session via rtc.session.destroy'],
        },
      );
    }
    const bindAddress = lanInterface();
    const config = {
      iceServers: [],
      disableAutoNegotiation: true,
      ...(bindAddress && { bindAddress }),
    };
    const session = new RtcSession(new PeerConnection(call.appId, config), call, params);
    const { sessionId, pin, pinExpiresAt } = session.info;
    sessions.add(call, sessionId, session, () => session.destroy());

    const usesMdns = transport !== 'tcp';
    if (mode === 'answer') {
      if (destination || usesMdns) void answerSession(session, call, destination);
      return { sessionId, pin, pinExpiresAt };
    }
    const signalingPort = await offerSession(session, usesMdns).catch((error) => {
      sessions.close(call.appId, sessionId);
      throw error;
    });
    return { sessionId, pin, pinExpiresAt, signalingPort };
  },
  'rtc.session.verifyPin'({ sessionId, pin }, call) {
    try {
      return sessionOf(call, sessionId).verifyPin(pin);
    } catch (error) {
      const code = error instanceof DeviceError && error.failure.code;
      if (code === 'PIN_EXPIRED' || code === 'PIN_EXHAUSTED') sessions.close(call.appId, sessionId);
      throw error;
    }
  },
  'rtc.session.exchangeSDP': ({ sessionId, description }, call) =>
    sessionOf(call, sessionId).exchange(description),
  'rtc.session.exchangeICE'({ sessionId, candidate }, call) {
    sessionOf(call, sessionId).addCandidate(candidate.candidate, candidate.sdpMid ?? '0');
    return null;
  },
  'rtc.session.list': (_, { appId }) =>
    sessions.listOf(appId).map(({ info, state }) => ({ ...info, state })),
  'rtc.session.drain': ({ sessionId }, call) => sessionOf(call, sessionId).events.drain(),
  'rtc.session.destroy'({ sessionId }, call) {
    sessionOf(call, sessionId);
    sessions.close(call.appId, sessionId);
    return null;
  },
  'rtc.dataChannel.open': ({ sessionId, label, ordered = true }, call) => ({
    sessionId,
    handleId: sessionOf(call, sessionId).openChannel(label, ordered),
    label,
  }),
  'rtc.dataChannel.send': ({ sessionId, handleId, data }, call) =>
    sessionOf(call, sessionId).send(handleId, toBuffer(data)),
  'rtc.dataChannel.close'({ sessionId, handleId }, call) {
    sessionOf(call, sessionId).channel(handleId).close();
    return null;
  },
  'rtc.media.audio': refuseMedia,
  'rtc.media.video': refuseMedia,
  'rtc.media.screenShare': refuseMedia,
};

function sessionOf({ appId }: DeviceCall, sessionId: string): RtcSession {
  const session = sessions.find(appId, sessionId);
  if (!session)
    throw new DeviceError('UNKNOWN_SESSION', `Session ${sessionId} not found or closed`);
  return session;
}

/** A page's tracks can't join a connection that lives in the main process. */
function refuseMedia(_: object, call: DeviceCall): never {
  requireCapability(call, 'webrtc_lan');
  throw new DeviceError('NOT_IMPLEMENTED', 'Sessions carry data channels only, no media');
}
