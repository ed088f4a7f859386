import type { PrunedNode } from '../../../contracts/debug/inspect.ts';

export const MAX_DOM_DEPTH = 8;
const MAX_CHILDREN = 50;
const ELEMENT_NODE = 1;
const DOCUMENT_NODE = 9;
const OPAQUE_TAGS = ['svg', 'style', 'script'];

export interface CdpDomNode {
  nodeType: number;
  nodeName: string;
  localName?: string;
  /** Name, value, name, value, … */
  attributes?: string[];
  children?: CdpDomNode[];
}

/** Keeps only the outline of a document: tags, ids and classes. */
export function pruneDomNode(node: CdpDomNode, depth = 0): PrunedNode | undefined {
  if (depth > MAX_DOM_DEPTH || ![ELEMENT_NODE, DOCUMENT_NODE].includes(node.nodeType))
    return undefined;
  const { localName, nodeName, attributes = [], children = [] } = node;
  const pruned: PrunedNode = { tag: (localName ?? nodeName).toLowerCase() };
  for (let index = 0; index < attributes.length; index += 2) {
    const [name, value] = attributes.slice(index, index + 2);
    if ((name === 'id' || name === 'class') && value) pruned[name] = value;
  }
  if (OPAQUE_TAGS.includes(pruned.tag)) return pruned;
  const kept = children
    .values()
    .map((child) => pruneDomNode(child, depth + 1))
    .filter((child) => child !== undefined)
    .take(MAX_CHILDREN)
    .toArray();
  return kept.length > 0 ? { ...pruned, children: kept } : pruned;
}
