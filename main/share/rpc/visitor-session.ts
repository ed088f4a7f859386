// Checks and answers the calls on one visitor's stream.
import type { Duplex } from 'node:stream';
import { safeEqual } from '@kivostrell/share-relay/protocol';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord } from '../../../contracts/records.ts';
import {
  checkCapabilityWhitelist,
  checkTierGate,
  isMutateMethod,
  isSupportedMethod,
  REPLY_PART_MARK,
  type RpcRequest,
  type RpcResponse,
  resolveShareMode,
  type ShareErrorCode,
} from '../../../contracts/share/rpc.ts';
import type { ActiveShare } from '../active-share.ts';
import { ShareCallError } from '../call-error.ts';
import type { ShareAudit, VisitorStorage } from '../databases.ts';
import { announceSavedState, toLine } from './announcements.ts';
import { invokeMethod } from './methods.ts';

/** A read-only visitor must not be able to fill the disk through the audit trail's keys. */
const MAX_AUDITED_KEY_LENGTH = 1024;

/** A slow phone gets one every few seconds. */
const REPLY_PART_BYTES = 16 * 1024;

export interface RpcDispatchDeps {
  findShare(shortcode: string): ActiveShare | undefined;
  storage: VisitorStorage;
  audit?: ShareAudit;
}

export class VisitorSession {
  readonly #stream: Duplex;
  readonly #share: ActiveShare;
  readonly #sessionId: string;
  readonly #deps: RpcDispatchDeps;
  #isPinAccepted: boolean;

  constructor(stream: Duplex, share: ActiveShare, sessionId: string, deps: RpcDispatchDeps) {
    this.#stream = stream;
    this.#share = share;
    this.#sessionId = sessionId;
    this.#deps = deps;
    this.#isPinAccepted = !share.pin;
  }

  get isAdmitted(): boolean {
    return this.#isPinAccepted;
  }

  /** A line without an id cannot be answered, and is dropped. */
  handleEnvelope(line: string): void {
    const request = parseEnvelope(line);
    if (!request) return;
    // Timers stand still while the computer sleeps, so the expiry is checked here too.
    if (!this.#deps.findShare(this.#share.shortcode)) this.#close('share ended');
    else if (!this.#checkBinding(request)) return;
    else if (request.method === 'auth.pin') this.#checkPin(request);
    else if (this.#isPinAccepted) this.#run(request);
    else this.#refuse(request, 'PIN_REQUIRED', 'PIN required: send auth.pin before any other RPC');
  }

  /** Whether the request belongs to this share and session. Refuses it if not. */
  #checkBinding(request: RpcRequest): boolean {
    const { appId, shareToken } = this.#share;
    const { app_id = appId, session_id = this.#sessionId } = request;
    const refuse = (message: string) => this.#refuse(request, 'MALFORMED_RESPONSE', message);
    if (!safeEqual(request.share_token, shareToken)) {
      refuse('share_token does not match the shortcode binding');
      this.#close('share_token mismatch');
    } else if (app_id !== appId) {
      refuse(`app_id mismatch: envelope=${quote(app_id)} resolved=${quote(appId)}`);
    } else if (session_id !== this.#sessionId) {
      refuse(`session_id mismatch: envelope=${quote(session_id)} stream=${quote(this.#sessionId)}`);
    } else {
      return true;
    }
    return false;
  }

  #checkPin(request: RpcRequest): void {
    const { pin, pinBudget } = this.#share;
    if (!pin) {
      this.#refuse(request, 'PIN_INVALID', 'auth.pin: no PIN configured for this share');
      return;
    }
    if (!pinBudget.isSpent) {
      const entered = request.args.pin;
      if (
        typeof entered === 'string' &&
        safeEqual(withPlainDigits(entered), withPlainDigits(pin))
      ) {
        this.#isPinAccepted = true;
        pinBudget.reset();
        this.#reply(request, { ok: true });
        return;
      }
      pinBudget.recordFailure();
    }
    if (pinBudget.isSpent) {
      this.#refuse(request, 'PIN_RATE_LIMITED', 'PIN attempts exceeded; try again later');
      this.#close('PIN rate-limited');
    } else {
      this.#refuse(request, 'PIN_INVALID', 'auth.pin: incorrect PIN');
    }
  }

  #run(request: RpcRequest): void {
    const { method } = request;
    const { shareMode = 'collab', declaredMode = shareMode, capabilities } = this.#share;
    if (!isSupportedMethod(method)) {
      const message = `Method ${quote(method)} is not in the spike whitelist`;
      this.#refuse(request, 'UNSUPPORTED_METHOD', message);
      return;
    }
    if (shareMode === 'readonly' && isMutateMethod(method)) {
      const message = `Method ${quote(method)} mutates state; session is readonly`;
      this.#refuse(request, 'READONLY_VIOLATION', message);
      this.#recordAudit(request, `READONLY_VIOLATION: ${method}`);
      return;
    }
    const denial =
      checkTierGate(resolveShareMode(shareMode), method) ??
      checkTierGate(resolveShareMode(declaredMode), method) ??
      checkCapabilityWhitelist(capabilities, request);
    if (denial) {
      this.#refuse(request, 'CAPABILITY_DENIED', denial);
      return;
    }
    const copy = Math.min(request.app_copy ?? Infinity, this.#share.copies.length);
    const isOfState = method === 'loadData' || method === 'mutateState';
    // Pages of a later copy may have given the state another form, which this one would destroy.
    if (isOfState && copy < this.#share.savingCopy) {
      this.#refuse(request, 'APP_CHANGED', 'a later version of the app has saved since');
      return;
    }
    try {
      const { appId } = this.#share;
      const caller = { appId, sessionId: this.#sessionId, storage: this.#deps.storage };
      this.#reply(request, invokeMethod(method, request.args, caller));
      this.#recordAudit(request, null);
      if (method === 'mutateState') {
        this.#share.savingCopy = Math.max(this.#share.savingCopy, copy);
        announceSavedState(this.#share, this.#stream);
      }
    } catch (error) {
      // The message of a file system error names folders of this computer.
      const isFileError = error instanceof Error && 'path' in error;
      const message = isFileError ? 'the storage cannot be opened' : messageOf(error);
      const code = error instanceof ShareCallError ? error.code : 'MALFORMED_RESPONSE';
      this.#refuse(request, code, message);
      this.#recordAudit(request, messageOf(error));
    }
  }

  #recordAudit({ method, args: { key } }: RpcRequest, error: string | null): void {
    this.#deps.audit?.append({
      ts: Date.now(),
      app_id: this.#share.appId,
      shortcode: this.#share.shortcode,
      session_id: this.#sessionId,
      method,
      key: typeof key === 'string' ? key.slice(0, MAX_AUDITED_KEY_LENGTH) : null,
      status: error === null ? 'ok' : 'error',
      error,
      visitor_ip_hint: null,
    });
  }

  #refuse(request: RpcRequest, code: ShareErrorCode, message: string): void {
    this.#reply(request, null, { code, message });
  }

  #reply({ id }: RpcRequest, result: unknown, error: RpcResponse['error'] = null): void {
    if (!Buffer.isBuffer(result)) {
      this.#stream.write(toLine({ id, result, error }));
      return;
    }
    const parts = splitText(result);
    const mark = parts.length > 1 ? REPLY_PART_MARK : '';
    this.#stream.write(`${mark}{"id":${quote(id)},"result":`);
    for (const part of parts) {
      this.#stream.write(part);
      if (mark) this.#stream.write(part === parts.at(-1) ? '\n' : `\n${mark}`);
    }
    this.#stream.write(',"error":null,"share_mode_violation":false}\n');
  }

  #close(reason: string): void {
    this.#stream.destroy(new Error(`rpc-dispatch: ${reason}`));
  }
}

/** Never within a letter, since each part becomes a text message. */
function splitText(text: Buffer): Buffer[] {
  const isWithinLetter = (at: number) => ((text[at] ?? 0) & 0xc0) === 0x80;
  const parts: Buffer[] = [];
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + REPLY_PART_BYTES;
    while (isWithinLetter(end)) end--;
    parts.push(text.subarray(start, end));
  }
  return parts;
}

const quote = (text: string) => JSON.stringify(text);

function parseEnvelope(line: string): RpcRequest | undefined {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (!isRecord(value) || typeof value.id !== 'string') return undefined;
  const text = (member: unknown) => (typeof member === 'string' ? member : undefined);
  return {
    id: value.id,
    method: text(value.method) ?? '',
    args: isRecord(value.args) ? value.args : {},
    share_token: text(value.share_token) ?? '',
    app_id: text(value.app_id),
    session_id: text(value.session_id),
    app_copy: typeof value.app_copy === 'number' ? value.app_copy : undefined,
  };
}

/** Keyboards of other scripts type digits of their own, and the field doesn't show which: １２３, ١٢٣. */
const withPlainDigits = (text: string) =>
  text.normalize('NFKC').replace(/\p{Nd}/gu, (digit) => {
    // Unicode lists the ten digits of each script in order.
    const code = digit.codePointAt(0) as number;
    let zero = code;
    while (/\p{Nd}/u.test(String.fromCodePoint(zero - 1))) zero--;
    return String((code - zero) % 10);
  });
