import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';

/** Reports the page's errors in batches. Sent as source text: no imports or outer variables. */
export function captureErrors(bridge: BridgeWorld): void {
  const [maxBuffered, maxSent, batchSize, flushDelayMs] = [50, 100, 10, 500];
  const buffer: object[] = [];
  const seen = new Set<string>();
  const cut = (text: unknown) => String(text).slice(0, 200);
  let sentCount = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function capture(entry: object): void {
    const key = JSON.stringify(entry);
    if (sentCount >= maxSent || buffer.length >= maxBuffered || seen.has(key)) return;
    seen.add(key);
    buffer.push(entry);
    clearTimeout(timer);
    timer = setTimeout(flush, flushDelayMs);
  }

  function flush(): void {
    if (buffer.length === 0 || sentCount >= maxSent) return;
    const diagnostics = buffer.splice(0, batchSize);
    sentCount += diagnostics.length;
    bridge.send('kivo:message', { type: 'kivo:diagnostic', diagnostics });
    timer = setTimeout(flush, flushDelayMs);
  }

  addEventListener('error', ({ message, lineno: line, colno: col }) =>
    capture({ kind: 'js_error', message: cut(message), line, col }),
  );
  addEventListener('unhandledrejection', ({ reason }) =>
    capture({ kind: 'promise_rejection', message: cut(reason) }),
  );
  document.addEventListener('securitypolicyviolation', ({ violatedDirective, blockedURI }) =>
    capture({ kind: 'csp_violation', directive: violatedDirective, blocked: cut(blockedURI) }),
  );
  document.addEventListener(
    'error',
    ({ target }) => {
      if (!(target instanceof HTMLScriptElement && target.src.startsWith('kivostrell://'))) return;
      capture({ kind: 'lib_load_error', message: `Failed to load: ${target.dataset.lib}` });
    },
    true,
  );
}
