export interface CapturedError {
  kind: 'js_error' | 'promise_rejection';
  message: string;
  /** In the frame's document, which also holds the injected blocks. 0 when unknown. */
  line: number;
  col: number;
  stack: string;
}

/** What a validation frame reports. */
export interface RvResultData {
  errors: CapturedError[];
  csp: { directive: string; blocked: string; policy: string }[];
  stateType: string;
  bodyTextLength: number;
  hasInteractive: boolean;
}

export const ERROR_CAPTURE_PRELUDE = `<script>(${capture})()</script>`;

/** Sent as source text: no imports or outer variables. */
function capture(): void {
  const errors: RvResultData['errors'] = [];
  const csp: RvResultData['csp'] = [];
  const host = parent;
  const nothing = () => {};
  const cut = (text: unknown, length: number) => String(text ?? '').slice(0, length);
  Object.assign(console, { log: nothing, warn: nothing, info: nothing, debug: nothing });

  // Reading these throws in a frame without an origin, which is no fault of the page.
  const none = () => null;
  const writes = { setItem: nothing, removeItem: nothing, clear: nothing };
  for (const name of ['localStorage', 'sessionStorage']) {
    const value = { getItem: none, key: none, length: 0, ...writes };
    Object.defineProperty(window, name, { value });
  }

  addEventListener('error', ({ message, lineno: line, colno: col, error }) => {
    const stack = cut(error?.stack, 500);
    errors.push({ kind: 'js_error', message: cut(message, 500), line, col, stack });
  });
  addEventListener('unhandledrejection', ({ reason }) => {
    const message = cut(reason?.message || reason || 'Unknown rejection', 500);
    const stack = cut(reason?.stack, 500);
    errors.push({ kind: 'promise_rejection', message, line: 0, col: 0, stack });
  });
  document.addEventListener('securitypolicyviolation', (event) => {
    const [blocked, policy] = [cut(event.blockedURI, 200), cut(event.originalPolicy, 200)];
    csp.push({ directive: event.violatedDirective, blocked, policy });
  });
  addEventListener('message', ({ data }) => {
    if (data?.type !== 'rv:collect' || !data.requestId) return;
    const controls = 'button, input, select, textarea, a, [role="button"]';
    const result: RvResultData = {
      errors,
      csp,
      stateType: typeof (window as { state?: unknown }).state,
      bodyTextLength: document.body?.innerText.trim().length ?? 0,
      hasInteractive: Boolean(document.body?.querySelector(controls)),
    };
    host.postMessage({ type: 'rv:result', requestId: data.requestId, ...result }, '*');
  });
}
