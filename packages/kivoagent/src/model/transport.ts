// The HTTP half of a model call: the exact address, the patience, and what counts as an answer.
import type { EngineLimits, ModelRoute } from '../interface.ts';
import { ModelError, refusalFrom } from './errors.ts';
import { fetchThroughProxy } from './proxy.ts';
import { endpointUrl } from './route.ts';

type Patience = Pick<EngineLimits, 'answerStartMs' | 'silenceMs'>;

/** A `fetch` for one route. It ignores the address it is given: the route knows the real one. */
export function createTransport(route: ModelRoute, patience: Patience): typeof fetch {
  const url = endpointUrl(route);

  return async (_url, init) => {
    const silence = new AbortController();
    const signal = init?.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
    const watch = watchSilence(silence);

    watch.expect(patience.answerStartMs, 'The model did not begin to answer');
    try {
      const response = await fetchThroughProxy(url, { ...init, signal });
      if (!response.ok) {
        const body = await response.text();
        throw refusalFrom(response.status, response.headers, withoutKey(body, route.apiKey));
      }
      if (response.headers.get('content-type')?.includes('text/html')) {
        await response.body?.cancel();
        throw new ModelError(
          'upstream_error',
          `The address of the model answered with a web page. Check the base address: ${url.origin}`,
        );
      }
      if (!response.body) return response;
      return new Response(heard(response.body, watch, patience.silenceMs), response);
    } catch (error) {
      watch.stop();
      throw silence.signal.aborted ? silence.signal.reason : error;
    }
  };
}

/** The same bytes; every chunk counts as a sign of life. */
function heard(body: ReadableStream<Uint8Array>, watch: SilenceWatch, silenceMs: number) {
  const reader = body.getReader();
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      watch.expect(silenceMs, 'The model stopped in the middle of its answer');
      const { done, value } = await reader.read();
      watch.heard();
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

type SilenceWatch = ReturnType<typeof watchSilence>;

function watchSilence(controller: AbortController) {
  let timer: NodeJS.Timeout | undefined;
  let deadline = Number.POSITIVE_INFINITY;
  let looksAt = 0;
  let waitMs = 0;
  let otherwise = '';
  // Chunks come by the thousand: they only move the deadline, and the timer looks after it.
  const lookIn = (ms: number) => {
    clearTimeout(timer);
    looksAt = performance.now() + ms;
    timer = setTimeout(look, ms);
  };
  const look = () => {
    timer = undefined;
    const left = deadline - performance.now();
    if (left === Number.POSITIVE_INFINITY) return;
    if (left > 0) return lookIn(left);
    const message = `${otherwise}: nothing came for ${waitMs / 1000} s.`;
    controller.abort(new ModelError('upstream_timeout', message));
  };
  return {
    expect(ms: number, message: string) {
      deadline = performance.now() + ms;
      waitMs = ms;
      otherwise = message;
      if (!timer || looksAt > deadline) lookIn(ms);
    },
    heard() {
      deadline = Number.POSITIVE_INFINITY;
    },
    stop() {
      clearTimeout(timer);
      deadline = Number.POSITIVE_INFINITY;
    },
  };
}

const withoutKey = (text: string, key: string) => (key ? text.replaceAll(key, '[key]') : text);
