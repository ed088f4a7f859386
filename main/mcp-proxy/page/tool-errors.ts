// Lets a page's tool fail at once when its handler throws. The caller would wait for a minute.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Bridge } from '@kivostrell/desktop-runtime/interface';

/** Its `detail` is `{ name, args, resolve, reject }`. */
export const TOOL_CALL_EVENT = 'kivo:agent:invoke-tool';

type Handler = (event: Event) => unknown;

export const buildToolErrors = (): Bridge => ({
  source: '',
  pageSource: callSource(passToolErrorsOn, TOOL_CALL_EVENT),
});

/** Nothing else tells which call a rejected promise belongs to. */
function passToolErrorsOn(toolCall: string): void {
  const wrappers = new WeakMap<object, Handler>();
  const { addEventListener: add, removeEventListener: remove } = window;

  function wrap(listener: EventListenerOrEventListenerObject): Handler {
    const handle: Handler = (event) =>
      typeof listener === 'function' ? listener.call(window, event) : listener.handleEvent(event);
    return (event) => {
      // Thrown on, so that the error is reported like any other.
      const fail = (error: unknown) => {
        (event as CustomEvent).detail?.reject?.(error);
        throw error;
      };
      try {
        const handled = handle(event);
        if (handled instanceof Promise) handled.catch(fail);
      } catch (error) {
        fail(error);
      }
    };
  }

  const patch = (method: typeof add) =>
    function (this: Window | undefined, type: string, listener: unknown, options?: unknown): void {
      let actual = listener as EventListener;
      if (type === toolCall && listener) {
        actual = wrappers.get(actual) ?? wrap(actual);
        wrappers.set(listener, actual);
      }
      method.call(this ?? window, type, actual, options as AddEventListenerOptions);
    };
  window.addEventListener = patch(add);
  window.removeEventListener = patch(remove);
}
