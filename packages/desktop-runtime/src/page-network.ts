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
 * Loads a page past the service workers of its site, and removes them. While it bypasses them, the
 * browser reports each socket message, which slows the bridge down, so this ends with the load. That
 * would also end `watchNetwork`: no page may have both.
 */
export class ServiceWorkerRemoval {
  #protocol: ProtocolSession;
  #starts = 0;

  constructor(protocol: ProtocolSession) {
    this.#protocol = protocol;
    protocol.on('Page.loadEventFired', () => this.#finish().catch(() => {}));
    this.start();
  }

  /** Call before each load of another address. */
  start(): void {
    this.#starts++;
    this.#protocol.post('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    this.#protocol.post('Network.setBypassServiceWorker', { bypass: true });
  }

  async #finish(): Promise<void> {
    const starts = this.#starts;
    await this.#protocol.send('Runtime.evaluate', {
      expression: `navigator.serviceWorker.getRegistrations()
        .then((workers) => Promise.all(workers.map((worker) => worker.unregister())))`,
      awaitPromise: true,
    });
    if (starts === this.#starts) this.#protocol.post('Network.disable');
  }
}
