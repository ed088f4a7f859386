// The page's side of its channel to the shell: only the framing window can open it, and every later
// message must come from that window and origin with the nonce that it chose.
import { SHELL_ORIGINS } from '../../../contracts/authoring/server-routes.ts';
import { isRecord, isText } from '../../../contracts/records.ts';

type Incoming = Pick<MessageEvent<unknown>, 'data' | 'origin' | 'source'>;

const isAllowedOrigin = (origin: string) =>
  SHELL_ORIGINS.includes(origin) ||
  /^(null$|https?:\/\/(127\.0\.0\.1|localhost)(:\d+)?$|(file|app):\/\/)/.test(origin);

export class EmbedChannel {
  private readonly parent: Window;
  private peer: { nonce: string; origin: string; sessionId: string | null } | undefined;

  constructor(parent: Window) {
    this.parent = parent;
  }

  /** True for a valid `init`, which opens the channel or renews its nonce. */
  acceptInitMessage({ data, origin, source }: Incoming): boolean {
    // App pages in sibling frames have allowed origins too.
    if (source !== this.parent || !isAllowedOrigin(origin)) return false;
    if (!isRecord(data) || data.type !== 'init' || !isText(data.nonce)) return false;
    const sessionId = typeof data.sessionId === 'string' ? data.sessionId : null;
    this.peer = { nonce: data.nonce, origin, sessionId };
    return true;
  }

  verifyParentMessage({ data, origin, source }: Incoming): boolean {
    if (!this.peer || source !== this.parent || origin !== this.peer.origin) return false;
    return isRecord(data) && data.nonce === this.peer.nonce;
  }

  /** Does nothing before the first accepted `init`. */
  postToParent(message: object): void {
    if (!this.peer) return;
    const { nonce, origin, sessionId } = this.peer;
    // An opaque origin cannot be named as a target.
    this.parent.postMessage({ ...message, nonce, sessionId }, origin === 'null' ? '*' : origin);
  }
}
