// The HTTP layer of a model call: URL, timeouts and error responses.
import { readErrorMessage } from '@kivostrell/protocol-proxy/request';
import type { EngineLimits, ModelRoute } from '../interface.ts';
import { ModelError, toHttpError, toStreamError } from './errors.ts';
import { fetchThroughProxy } from './proxy.ts';
import { endpointUrl } from './route.ts';

type Timeouts = Pick<EngineLimits, 'answerStartMs' | 'silenceMs'>;

/** A `fetch` for one route. It ignores its URL argument and uses the route's endpoint. */
export function createTransport(route: ModelRoute, timeouts: Timeouts): typeof fetch {
  const url = endpointUrl(route);

  return async (_url, init) => {
    const silence = new AbortController();
    const signal = init?.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
    const watch = createIdleTimer(silence);

    watch.expect(timeouts.answerStartMs, 'The model did not begin to answer');
    try {
      const body = typeof init?.body === 'string' ? withoutHalfCharacters(init.body) : init?.body;
      const response = await fetchThroughProxy(url, { ...init, ...(body && { body }), signal });
      if (!response.ok) {
        const body = await response.text();
        throw toHttpError(response.status, response.headers, body);
      }
      const type = response.headers.get('content-type') ?? '';
      if (type.includes('text/html')) {
        await response.body?.cancel();
        throw new ModelError(
          'upstream_error',
          `The address of the model answered with a web page. Check the base address: ${url.origin}`,
        );
      }
      if (!response.body) return response;
      const events = watchBody(response.body, watch, timeouts.silenceMs);
      return new Response(await withoutRefusal(events), response);
    } catch (error) {
      watch.stop();
      throw silence.signal.aborted ? silence.signal.reason : error;
    }
  };
}

/**
 * A text cut inside an emoji holds half a character, which strict providers refuse. In JSON only such
 * halves are escaped.
 */
const withoutHalfCharacters = (json: string) =>
  json.includes('\\ud')
    ? json.replace(/\\(?:ud[89a-f][\da-f]{2}|.)/g, (sequence) =>
        sequence.startsWith('\\ud') ? '\\ufffd' : sequence,
      )
    : json;

const refusal = /^\s*(?:\{|data:\s*\{\s*"error":)/;

/** Some providers and gateways refuse with the status of a success: by a JSON object or a first event. */
async function withoutRefusal(events: ReadableStream<Uint8Array>) {
  const [start, all] = events.tee();
  const reader = start.getReader();
  const decoder = new TextDecoder();
  let text = '';
  // Up to the first field's name, or the end of a refusal: the connection may stay open after its event.
  while (!text.includes('":') || (refusal.test(text) && !/^\s*data:.*\n/.test(text))) {
    const { done, value } = await reader.read();
    if (done) break;
    text += decoder.decode(value, { stream: true });
  }
  // Settles only once the other branch is cancelled, too.
  void reader.cancel();
  if (!refusal.test(text)) return all;
  void all.cancel();
  const [, body = text] = /^\s*data:(.*)/.exec(text) ?? [];
  throw toStreamError(new Error(readErrorMessage(body) || body));
}

/** Passes the body through, and restarts the idle timeout at every chunk. */
function watchBody(body: ReadableStream<Uint8Array>, watch: IdleTimer, silenceMs: number) {
  const reader = body.getReader();
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      watch.expect(silenceMs, 'The model stopped in the middle of its answer');
      const { done, value } = await reader.read().catch((error) => {
        // A timer left behind would keep the process alive.
        watch.stop();
        throw error;
      });
      watch.pause();
      if (!done) return controller.enqueue(value);
      watch.stop();
      controller.close();
    },
    cancel(reason) {
      watch.stop();
      return reader.cancel(reason);
    },
  });
}

type IdleTimer = ReturnType<typeof createIdleTimer>;

function createIdleTimer(controller: AbortController) {
  let timer: NodeJS.Timeout | undefined;
  let deadline = Number.POSITIVE_INFINITY;
  let checkAt = 0;
  let waitMs = 0;
  let timeoutMessage = '';
  // Chunks are frequent, so they only move the deadline instead of recreating the timer.
  const checkIn = (ms: number) => {
    clearTimeout(timer);
    checkAt = performance.now() + ms;
    timer = setTimeout(check, ms);
  };
  const check = () => {
    timer = undefined;
    const left = deadline - performance.now();
    if (left === Number.POSITIVE_INFINITY) return;
    if (left > 0) return checkIn(left);
    const message = `${timeoutMessage}: nothing came for ${waitMs / 1000} s.`;
    controller.abort(new ModelError('upstream_timeout', message));
  };
  return {
    expect(ms: number, message: string) {
      deadline = performance.now() + ms;
      waitMs = ms;
      timeoutMessage = message;
      if (!timer || checkAt > deadline) checkIn(ms);
    },
    pause() {
      deadline = Number.POSITIVE_INFINITY;
    },
    stop() {
      clearTimeout(timer);
      deadline = Number.POSITIVE_INFINITY;
    },
  };
}
