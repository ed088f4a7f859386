import { callSource } from '@kivostrell/desktop-runtime';

const MAX_CALLS_PER_SECOND = 500;

/** All pages share one connection to the browser, which a page that logs in a loop would clog. */
export const consoleLimitScript = `<script>${callSource(limitConsole, MAX_CALLS_PER_SECOND)}</script>`;

/** Runs in the page. Getters instead of wrappers, so that messages keep their source lines. */
function limitConsole(maxCalls: number): void {
  const { now } = Date;
  let startedAt = 0;
  let calls = 0;
  for (const [name, original] of Object.entries(console)) {
    if (typeof original !== 'function') continue;
    let method = original;
    Object.defineProperty(console, name, {
      set(replacement) {
        method = replacement;
      },
      get() {
        if (now() - startedAt > 1000) [startedAt, calls] = [now(), 0];
        return ++calls > maxCalls ? () => {} : method;
      },
    });
  }
}
