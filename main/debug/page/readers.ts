// Functions that run in an app's page and only read it.
import type { ElementSummary, NetworkEntry } from '../../../contracts/debug/page-records.ts';
import type { SettleOptions } from '../../../contracts/debug/settle.ts';

export function nameElement(element: Element): string {
  const classes = [...element.classList].slice(0, 3).map((name) => `.${name}`);
  return [element.localName, element.id && `#${element.id}`, ...classes].join('');
}

export function isShown(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return (
    width > 0 &&
    height > 0 &&
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  );
}

export function summarizeMatches(
  selector: string,
  limit: number,
  name: typeof nameElement,
  isVisible: typeof isShown,
): { count: number; elements: ElementSummary[] } {
  const matches = [...document.querySelectorAll<HTMLInputElement>(selector)];
  const elements = matches.slice(0, limit).map((element) => {
    const [x, y, width, height] = Object.values<number>(
      element.getBoundingClientRect().toJSON(),
    ).map(Math.round);
    const hasValue = element.matches('input:not([type=password i]), textarea, select');
    return {
      element: name(element),
      text: (element.innerText ?? element.textContent).trim().slice(0, 2000),
      ...(hasValue && { value: element.value.slice(0, 2000) }),
      visible: isVisible(element),
      enabled: !element.matches(':disabled, [aria-disabled=true]'),
      rect: { x, y, width, height } as ElementSummary['rect'],
    };
  });
  return { count: matches.length, elements };
}

export function readOverview() {
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const { scrollWidth, clientWidth } = document.documentElement;
  return {
    title: document.title,
    text: (document.body?.innerText ?? '').trim().slice(0, 20_000),
    elementCount: document.querySelectorAll('*').length,
    loadMs: Math.round(navigation?.loadEventEnd ?? 0) || null,
    viewport: { width: innerWidth, height: innerHeight },
    overflowsHorizontally: scrollWidth > clientWidth,
  };
}

/** Whether the page shows any text, image or control, also inside open shadow roots. */
export function hasContent(isVisible: typeof isShown): boolean {
  const media = 'img, svg, canvas, video, audio, iframe, input, textarea, select, button';
  const showsSomething = (element: Element): boolean => {
    const hasText = [...element.childNodes].some(
      (node) => node instanceof Text && node.data.trim(),
    );
    const hasImage = () => getComputedStyle(element).backgroundImage.includes('url(');
    if ((hasText || element.matches(media) || hasImage()) && isVisible(element)) return true;
    return [...element.children, ...(element.shadowRoot?.children ?? [])].some(showsSomething);
  };
  return document.body !== null && showsSomething(document.body);
}

export function listRequests(): NetworkEntry[] {
  const entries = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
  // The browser asks for a favicon by itself, and apps have none.
  const own = entries.filter(({ name }) => name !== `${location.origin}/favicon.ico`);
  return own.map((entry) => ({
    ts: Math.round(performance.timeOrigin + entry.startTime),
    url: entry.name.slice(0, 500),
    initiator: entry.initiatorType,
    status: entry.responseStatus,
    durationMs: Math.round(entry.duration),
    bytes: entry.decodedBodySize,
  }));
}

/** Resolves with false if the page was still active at the time limit. */
export function waitUntilSettled(options: SettleOptions): Promise<boolean> {
  const startedAt = performance.now();
  let domActiveAt = startedAt;
  let networkActiveAt = startedAt;
  let polledAt = startedAt;
  const mutations = new MutationObserver(() => {
    domActiveAt = performance.now();
  });
  mutations.observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  });
  const activity = new PerformanceObserver((batch) => {
    for (const { entryType, duration } of batch.getEntries()) {
      if (entryType === 'resource') networkActiveAt = performance.now();
      else if (duration >= options.longTaskMs) domActiveAt = performance.now();
    }
  });
  activity.observe({ entryTypes: ['resource', 'longtask'] });

  return new Promise((resolve) => {
    const timer = setInterval(() => {
      const now = performance.now();
      const hasStalled = now - polledAt >= options.rafGapMs;
      polledAt = now;
      const isQuiet =
        now - domActiveAt >= options.idleDomMs && now - networkActiveAt >= options.idleNetworkMs;
      const isSettled = isQuiet && !hasStalled && document.readyState === 'complete';
      if (!isSettled && now - startedAt < options.overallTimeoutMs) return;
      clearInterval(timer);
      mutations.disconnect();
      activity.disconnect();
      resolve(isSettled);
    }, 25);
  });
}
