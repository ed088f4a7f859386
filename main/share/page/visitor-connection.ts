import type { RpcResponse } from '../../../contracts/share/rpc.ts';
import type { PageUpdates } from './page-updates.ts';
import type { ClientConstants, RpcClientConfig } from './rpc-client.ts';

/**
 * Resolves with the host's result, or rejects with an error that has a `code`. The visitor is told that
 * their entries are not saved yet while a call takes long that `isForSaving`, as all changes are.
 */
export type InvokeHost = (
  method: string,
  args?: Record<string, unknown>,
  isForSaving?: boolean,
) => Promise<unknown>;

/** Runs in the page. Keeps one socket to the host, and holds calls back until it is ready. */
export function connectToHost(
  config: RpcClientConfig,
  constants: ClientConstants,
  onOpen: (config: RpcClientConfig, constants: ClientConstants) => void,
  updates: PageUpdates,
): InvokeHost {
  interface Call {
    envelope: string;
    /** After so many more losses of the connection it fails. */
    repetitions: number;
    isSent: boolean;
    isForSaving: boolean;
    timer?: ReturnType<typeof setTimeout>;
    resolve(result: unknown): void;
    reject(error: Error): void;
  }
  /** A call may itself be the reason for each loss. */
  const MAX_REPETITIONS = 5;
  const REQUEST_TIMEOUT_MS = 30_000;
  /** For calls that wait for a connection. The loss of one is shown to the visitor. */
  const QUEUE_TIMEOUT_MS = 1_800_000;
  /** A phone that changes its network is not told that the old connection leads nowhere. */
  const FIRST_SILENCE_LIMIT_MS = 10_000;
  const CONNECT_TIMEOUT_MS = 20_000;
  /**
   * An entry shows at once, and whoever sees it may leave the page. While an app loads it looks empty,
   * and they may enter everything again.
   */
  const SLOW_NOTICE_MS = 2000;
  const FIRST_RETRY_MS = 500;
  const LAST_RETRY_MS = 8000;
  const PIN_CALL_ID = 'pin';
  const locale = /^zh/i.test(navigator.language) ? 'zh' : 'en';
  const texts = {
    zh: {
      prompt: '请输入访客 PIN：',
      cancel: '已取消 PIN 输入；会话已断开。',
      lost: '与此应用的连接已中断，或分享已结束。您现在输入的内容可能会丢失。',
      unsaved:
        '您输入的内容尚未保存：与此应用的连接较慢或已中断，或分享已结束。请保持此页面打开，直到此提示消失。',
      loading: '连接较慢：此应用的部分内容仍在加载。',
      reload: '重新加载此页面即可重试。',
    },
    en: {
      prompt: 'Enter visitor PIN:',
      cancel: 'PIN entry cancelled; session disconnected.',
      lost: 'The connection to this app is lost, or its sharing has ended. What you enter now may be lost.',
      unsaved:
        'What you entered is not saved yet: the connection to this app is slow or lost, or its sharing has ended. Keep this page open until this message disappears.',
      loading: 'The connection is slow: this app is still loading some of its entries.',
      reload: 'Reload this page to try again.',
    },
  }[locale];
  const explain = ({ code, message }: NonNullable<RpcResponse['error']>) =>
    constants.errors[code]?.[locale] ?? message;

  const calls = new Map<string, Call>();
  const protocols = listSubprotocols();
  let socket: WebSocket | undefined;
  let isReady = false;
  let readyTimer: ReturnType<typeof setTimeout> | undefined;
  let messageCount = 0;
  let silenceLimitMs = FIRST_SILENCE_LIMIT_MS;
  let lastId = 0;
  let pin = updates.pin;
  let retryMs = FIRST_RETRY_MS;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let lossNotice: HTMLElement | undefined;
  /** Why no call can succeed until the page is reloaded. */
  let finalError: Error | undefined;
  /** Reloading helps, and loses no entry. */
  let isOutdated = false;

  const failure = (code: string, message: string) => Object.assign(new Error(message), { code });
  const envelopeOf = (id: string, method: string, args: object) =>
    JSON.stringify({ id, method, args, share_token: config.shareToken, app_copy: config.appCopy });

  function listSubprotocols(): string[] {
    const token = btoa(config.shareToken).replace(/\+/g, '-').replace(/\//g, '_');
    const entries = [constants.subprotocol, constants.tokenPrefix + token.replace(/=/g, '')];
    // The host keeps a visitor's data under this id, which lasts as long as the tab.
    const key = `__kivostrell_share_vid__${config.shortcode}`;
    const bytes = crypto.getRandomValues(new Uint8Array(16));
    let visitorId = Array.from(bytes, (byte) => (byte % 36).toString(36)).join('');
    try {
      const stored = sessionStorage.getItem(key) ?? '';
      if (/^[\w-]{8,32}$/.test(stored)) visitorId = stored;
      else sessionStorage.setItem(key, visitorId);
    } catch {
      // The id then lasts only as long as the page.
    }
    return [...entries, `vid.${visitorId}`];
  }

  function connect(): void {
    if (socket || finalError) return;
    clearTimeout(retryTimer);
    if (isPromptBlocked()) {
      connectOnReturn();
      return;
    }
    const own = new WebSocket(config.wsUrl, protocols);
    socket = own;
    expectReady();
    own.onopen = () => {
      onOpen(config, constants);
      if (config.pinRequired) sendPin();
      else becomeReady();
    };
    let parts = '';
    own.onmessage = ({ data }) => {
      messageCount++;
      silenceLimitMs = FIRST_SILENCE_LIMIT_MS;
      if (data.startsWith(constants.partMark)) {
        parts += data.slice(constants.partMark.length);
        // The relay's ping waits behind the parts, and it would take the page for gone.
        own.send('{}');
        for (const [id, call] of calls) if (call.isSent) expectAnswer(id, call);
        return;
      }
      const reply = JSON.parse(parts + data);
      parts = '';
      receive(reply);
    };
    own.onclose = ({ code }) => {
      if (socket !== own) return;
      if (code !== constants.closeReplaced) return reconnect();
      // Two pages with one visitor id, such as a duplicated tab, would replace each other forever.
      disconnect({ repeatsCalls: false });
      connectOnReturn();
    };
  }

  /** When the visitor comes back to this tab. */
  function connectOnReturn(): void {
    const check = () => (document.visibilityState === 'hidden' ? connectOnReturn() : connect());
    addEventListener('visibilitychange', check, { once: true });
  }

  function reconnect(): void {
    disconnect();
    if (retryMs > FIRST_RETRY_MS) showLoss();
    retryTimer = setTimeout(connect, retryMs);
    retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
  }

  function expectReady(): void {
    clearTimeout(readyTimer);
    readyTimer = setTimeout(() => {
      showLoss();
      reconnect();
    }, CONNECT_TIMEOUT_MS);
  }

  /** Browsers cancel the prompt of a page in a background tab at once. */
  function isPromptBlocked(): boolean {
    return config.pinRequired && pin === null && document.visibilityState === 'hidden';
  }

  function disconnect({ reason = '', repeatsCalls = true } = {}): void {
    clearTimeout(retryTimer);
    clearTimeout(readyTimer);
    socket?.close(1000, reason);
    socket = undefined;
    isReady = false;
    const error = finalError ?? failure('DISCONNECTED', 'The connection to the host was lost');
    for (const [id, call] of calls) {
      const isLost = !repeatsCalls || (call.isSent && call.repetitions === 0);
      if (isLost || finalError) take(id)?.reject(error);
      else if (call.isSent) queue(id, { ...call, repetitions: call.repetitions - 1 });
    }
  }

  const isSaving = () => [...calls.values()].some((call) => call.isForSaving);

  /** Apps rarely check whether they could save, so the visitor would go on for nothing. */
  function showLoss(textContent = isSaving() ? texts.unsaved : texts.lost): void {
    lossNotice?.remove();
    lossNotice = Object.assign(document.createElement('div'), { textContent });
    lossNotice.setAttribute('role', 'alert');
    lossNotice.style.cssText =
      'position:fixed;bottom:0;left:0;right:0;z-index:2147483647;padding:6px 12px;text-align:center;' +
      'background:#8a1c1c;color:#fff;font:13px/1.4 system-ui,sans-serif;pointer-events:none';
    document.documentElement.append(lossNotice);
  }

  function hideLoss(): void {
    if (!isReady || isSaving()) return;
    lossNotice?.remove();
    lossNotice = undefined;
  }

  function becomeReady(): void {
    isReady = true;
    clearTimeout(readyTimer);
    hideLoss();
    retryMs = FIRST_RETRY_MS;
    for (const [id, call] of calls) send(id, call);
    announceState();
  }

  /** The page's state runtime compares its state with the host's. */
  function announceState(): void {
    dispatchEvent(new Event('kivo:state-saved'));
  }

  function queue(id: string, call: Call): void {
    clearTimeout(call.timer);
    calls.set(id, call);
    call.isSent = false;
    call.timer = setTimeout(() => expire(id), QUEUE_TIMEOUT_MS);
  }

  function send(id: string, call: Call): void {
    call.isSent = true;
    socket?.send(call.envelope);
    expectAnswer(id, call);
    setTimeout(() => {
      if (calls.has(id) && isReady && !isSaving()) showLoss(texts.loading);
    }, SLOW_NOTICE_MS);
  }

  function expectAnswer(id: string, call: Call): void {
    const countBefore = messageCount;
    const isSilent = () => messageCount === countBefore;
    const limitMs = silenceLimitMs;
    clearTimeout(call.timer);
    call.timer = setTimeout(() => {
      if (call.repetitions > 0 && isSilent() && limitMs < REQUEST_TIMEOUT_MS) return breakSilence();
      call.timer = setTimeout(() => {
        expire(id);
        if (isSilent()) reconnect();
      }, REQUEST_TIMEOUT_MS - limitMs);
    }, limitMs);
  }

  /** Perhaps the host's computer sleeps, or it receives a large call slowly. */
  function breakSilence(): void {
    silenceLimitMs = Math.min(silenceLimitMs * 2, REQUEST_TIMEOUT_MS);
    for (const [id, call] of calls) if (call.repetitions > 0) queue(id, call);
    reconnect();
  }

  function expire(id: string): void {
    take(id)?.reject(failure('TIMEOUT', 'The host did not answer in time'));
  }

  function sendPin(): void {
    if (isPromptBlocked()) {
      disconnect();
      connect();
      return;
    }
    pin ??= prompt(texts.prompt);
    // The time that the visitor spent typing does not count.
    expectReady();
    if (pin === null) refusePin('PIN_REQUIRED', texts.cancel);
    else socket?.send(envelopeOf(PIN_CALL_ID, 'auth.pin', { pin }));
  }

  function giveUp(code: string, message: string): void {
    finalError = failure(code, message);
    disconnect();
    showLoss(`${message} ${texts.reload}`);
  }

  function refusePin(code: string, message: string): void {
    giveUp(code, message);
    alert(message);
  }

  function receive({ id, result, error }: RpcResponse): void {
    if (id === constants.stateKey) {
      announceState();
    } else if (id === constants.copyKey) {
      updates.follow(
        Number(result),
        () => isOutdated || (isReady && !isSaving()),
        () => pin,
      );
    } else if (error?.code === 'APP_CHANGED') {
      isOutdated = !isSaving();
      giveUp(error.code, explain(error));
    } else if (id !== PIN_CALL_ID) {
      const call = take(id);
      if (error) call?.reject(failure(error.code, explain(error)));
      else call?.resolve(result);
    } else if (!error) {
      becomeReady();
    } else if (error.code === 'PIN_INVALID') {
      pin = null;
      alert(explain(error));
      sendPin();
    } else {
      refusePin(error.code, explain(error));
    }
  }

  function take(id: string): Call | undefined {
    const call = calls.get(id);
    calls.delete(id);
    clearTimeout(call?.timer);
    // A page that has to save once more does so at once, and the notice stays.
    setTimeout(hideLoss, 0);
    return call;
  }

  // Apps save in listeners for either of these events. This one is added last, and so runs last.
  const leave = () => disconnect({ reason: 'pagehide' });
  const leaveLast = () => {
    const lastEvent = document.visibilityState === 'hidden' ? 'pagehide' : 'visibilitychange';
    addEventListener(lastEvent, leave, { once: true });
  };
  addEventListener('pagehide', leaveLast, { capture: true });
  addEventListener('pageshow', ({ persisted }) => persisted && connect());
  addEventListener('beforeunload', (event) => {
    if (lossNotice && isSaving()) event.preventDefault();
  });
  connect();

  return (method, args = {}, isForSaving = constants.changes.some((change) => change === method)) =>
    new Promise((resolve, reject) => {
      if (finalError) throw finalError;
      const id = String(++lastId);
      const envelope = envelopeOf(id, method, args);
      if (new TextEncoder().encode(envelope).length > constants.maxMessageBytes)
        throw failure('QUOTA_EXCEEDED', constants.errors.QUOTA_EXCEEDED[locale]);
      // To repeat a change of any revision could undo what others have done in between.
      const isRepeatable = method !== 'mutateState' || args.revision !== undefined;
      const repetitions = isRepeatable ? MAX_REPETITIONS : 0;
      const call = { envelope, repetitions, isSent: false, isForSaving, resolve, reject };
      queue(id, call);
      if (isForSaving) updates.noteSave(envelope);
      if (isForSaving) setTimeout(() => calls.has(id) && showLoss(), SLOW_NOTICE_MS);
      if (isReady) send(id, call);
      else connect();
    });
}
