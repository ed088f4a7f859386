import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { PageEvents } from './interface.ts';
import type { Listeners } from './listeners.ts';

/** Reports a page's responses, and the requests for its top documents. Bodies are never kept. */
export function watchNetwork(protocol: ProtocolSession, page: Listeners<PageEvents>): void {
  protocol.on('Network.responseReceived', ({ response, type, frameId }) => {
    const { url, status, headers } = response;
    const isOfTopFrame = frameId === protocol.targetId;
    page.emit('response', { url, status, headers, resourceType: type, frameId, isOfTopFrame });
  });

  // The headers as sent come in an event of their own, before or after that of their request.
  let document: Params | undefined;
  let early: Params | undefined;
  const report = ({ request: { url, method } }: Params, { headers }: Params) =>
    page.emit('document-requested', { url, method, headers });
  protocol.on('Network.requestWillBeSent', (event) => {
    if (event.type !== 'Document' || event.frameId !== protocol.targetId) return;
    document = event;
    if (early && early.requestId === event.requestId) report(event, early);
  });
  protocol.on('Network.requestWillBeSentExtraInfo', (sent) => {
    if (document && document.requestId === sent.requestId) report(document, sent);
    else early = sent;
  });
  protocol.post('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
}

/**
 * Loads a page past the service workers of its site. The browser then reports each socket message,
 * which slows the bridge down, so this ends after a load that has found no workers. That would also end
 * `watchNetwork`: no page may have both.
 */
export class ServiceWorkerBypass {
  #protocol: ProtocolSession;
  #hasWorkers = false;
  #starts = 0;

  constructor(protocol: ProtocolSession) {
    this.#protocol = protocol;
    protocol.on('Page.loadEventFired', () => this.#endWithoutWorkers().catch(() => {}));
    this.start();
  }

  /** Call before each load of another address. */
  start(): void {
    this.#starts++;
    this.#protocol.post('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    this.#protocol.post('Network.setBypassServiceWorker', { bypass: true });
  }

  /** Call when a page of the site installs one. */
  noteWorker(): void {
    this.#hasWorkers = true;
    this.start();
  }

  async #endWithoutWorkers(): Promise<void> {
    const starts = this.#starts;
    const { result } = await this.#protocol.send('Runtime.evaluate', {
      expression: 'navigator.serviceWorker.getRegistrations().then((workers) => workers.length)',
      awaitPromise: true,
      returnByValue: true,
    });
    if (result.value !== 0 || this.#hasWorkers || starts !== this.#starts) return;
    this.#protocol.post('Network.disable');
  }
}
