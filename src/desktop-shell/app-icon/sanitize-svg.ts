// The one cleaner for SVG from app packages and the marketplace. Such markup ends up in the page that
// holds `desktopAPI`, so it is copied element by element through an allow-list.

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
const words = (text: string) => new Set(text.split(/\s+/));

const allowedElements = words(`svg g defs use symbol path circle rect ellipse line polyline polygon
  text tspan linearGradient radialGradient stop clipPath mask`);
/** Also the only properties that a `style` attribute may set. */
const presentationAttributes = words(`fill fill-rule fill-opacity stroke stroke-width stroke-linecap
  stroke-linejoin stroke-miterlimit stroke-dasharray stroke-dashoffset stroke-opacity opacity
  stop-color stop-opacity clip-rule clip-path mask font-size font-weight font-family text-anchor
  dominant-baseline vector-effect paint-order`);
const geometryAttributes = words(`d points x y x1 y1 x2 y2 cx cy r rx ry fx fy dx dy width height
  viewBox preserveAspectRatio transform offset pathLength gradientUnits gradientTransform
  spreadMethod clipPathUnits maskUnits maskContentUnits`);

/** Far above any real icon, and drawn in no time. */
const MAX_DRAWN_ELEMENTS = 5000;
/** Elements inside or referring to each other. A longer chain would exhaust the stack. */
const MAX_DEPTH = 500;

/**
 * Returns drawing elements only, or nothing if drawing them would take too long. Ids get `idPrefix`,
 * so that two icons never share one.
 */
export function sanitizeSvg(markup: string, idPrefix: string): DocumentFragment {
  // The content of a template is inert: nothing in it runs or loads.
  const template = document.createElement('template');
  template.innerHTML = `<svg>${markup}</svg>`;
  const clean = document.createDocumentFragment();
  const root = template.content.firstElementChild;
  if (root) copyChildren(root, clean, idPrefix);
  if (countDrawn(clean) > MAX_DRAWN_ELEMENTS) clean.replaceChildren();
  return clean;
}

/** Counts an element each time that another one refers to it: a few layers can make millions. */
function countDrawn(clean: DocumentFragment): number {
  const counts = new Map<Element, number>();
  const count = (element: Element, depth: number): number => {
    const known = counts.get(element);
    if (known !== undefined) return known;
    if (depth > MAX_DEPTH) return Number.POSITIVE_INFINITY;
    // Stays for an element that draws itself.
    counts.set(element, Number.POSITIVE_INFINITY);
    const ids = Array.from(
      element.attributes,
      ({ value }) => /^(?:url\()?#([^)]+)/.exec(value)?.[1],
    );
    const targets = ids.flatMap((id) => (id && clean.getElementById(id)) || []);
    const drawn = [...element.children, ...targets];
    const total = sum(drawn.map((one) => count(one, depth + 1))) + 1;
    counts.set(element, total);
    return total;
  };
  return sum(Array.from(clean.children, (child) => count(child, 1)));
}

const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);

function copyChildren(source: Element, target: ParentNode, idPrefix: string): void {
  for (const node of source.childNodes) {
    if (node instanceof Text) target.append(node.data);
    if (!(node instanceof SVGElement) || !allowedElements.has(node.localName)) continue;
    const copy = document.createElementNS(SVG_NAMESPACE, node.localName);
    for (const { name, value } of node.attributes) copyAttribute(copy, name, value, idPrefix);
    for (const name of node.style) {
      if (!presentationAttributes.has(name)) continue;
      copyAttribute(copy, name, node.style.getPropertyValue(name), idPrefix);
    }
    copyChildren(node, copy, idPrefix);
    target.append(copy);
  }
}

function copyAttribute(target: Element, name: string, value: string, idPrefix: string): void {
  if (name === 'id') {
    target.id = idPrefix + value;
  } else if (name === 'href' || name === 'xlink:href') {
    const localId = /^#([\w.:-]+)$/.exec(value)?.[1];
    if (localId) target.setAttribute('href', `#${idPrefix}${localId}`);
  } else if (presentationAttributes.has(name) || geometryAttributes.has(name)) {
    const localId = /^\s*url\(\s*["']?#([\w.:-]+)["']?\s*\)\s*$/i.exec(value)?.[1];
    if (localId) target.setAttribute(name, `url(#${idPrefix}${localId})`);
    // CSS can also reach an address through escapes and image functions.
    else if (!/url|image|src|\\/i.test(value)) target.setAttribute(name, value);
  }
}
