interface SelectorSpec {
  selector: string;
  attributes?: string[];
  includeHtml?: boolean;
}

/** All but the first three members describe the first match. */
interface ProbeQueryElementResult {
  selector: string;
  exists: boolean;
  count: number;
  text?: string;
  html?: string;
  attributes?: Record<string, string | null>;
  visible?: boolean;
  boundingBox?: { x: number; y: number; width: number; height: number };
}

/** Runs in the app's page, so it can use nothing from outside its body. */
export function queryElements(specs: SelectorSpec[]): ProbeQueryElementResult[] {
  const findAll = (selector: string) => {
    try {
      return [...document.querySelectorAll(selector)];
    } catch {
      return [];
    }
  };
  return specs.map(({ selector, attributes, includeHtml }) => {
    const matches = findAll(selector);
    const [first] = matches;
    if (!first) return { selector, exists: false, count: 0 };
    const { x, y, width, height } = first.getBoundingClientRect();
    const names = Array.isArray(attributes) ? attributes : [];
    return {
      selector,
      exists: true,
      count: matches.length,
      text: first.textContent.slice(0, 500),
      html: includeHtml ? first.outerHTML.slice(0, 5000) : undefined,
      attributes: Object.fromEntries(names.map((name) => [name, first.getAttribute(name)])),
      visible: width > 0 && height > 0,
      boundingBox: { x, y, width, height },
    };
  });
}
