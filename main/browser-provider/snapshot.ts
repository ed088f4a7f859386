// Snapshots of a page. The latest is kept, so that an action can tell when a ref has shifted.
import { randomUUID } from 'node:crypto';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { type PageDriver, REFS } from './page-driver.ts';
import { type SnapshotNode, snapshotPage } from './page-scripts/read.ts';
import type { RefTarget } from './page-scripts/refs.ts';

interface BrowserCdpSnapshot {
  snapshotId: string;
  url: string;
  title: string;
  loadedAt: number;
  nodes: SnapshotNode[];
  truncated: boolean;
}

/** The agent's refs name elements of this one. */
let latest: { page: Page; snapshot: BrowserCdpSnapshot } | undefined;

export const findLatestSnapshotId = (page: Page) =>
  latest?.page === page ? latest.snapshot.snapshotId : undefined;

export async function captureBrowserSnapshot({ page, run }: PageDriver, maxNodes: number) {
  const found = JSON.parse(await run(`(${snapshotPage})(${REFS}, ${maxNodes})`));
  const snapshot: BrowserCdpSnapshot = { ...found, snapshotId: randomUUID() };
  latest = { page, snapshot };
  return snapshot;
}

export const normalizeSnapshotRef = (text: string | undefined) =>
  /^@?(ref_\d+)$/.exec(text?.trim() ?? '')?.[1];

/** The ref with what the agent was told about it. */
export function toRefTarget(ref: string): RefTarget {
  const { loadedAt, nodes } = latest?.snapshot ?? {};
  return { ref, loadedAt, expected: nodes?.find((node) => node.ref === ref) };
}

export function snapshotToKivoAgentResult(snapshot: BrowserCdpSnapshot) {
  const { title, url, snapshotId, nodes, truncated } = snapshot;
  const lines = [
    `Page: ${title}`,
    `URL: ${url}`,
    `snapshotId: ${snapshotId}`,
    ...nodes.map(toLine),
  ];
  if (truncated) lines.push('… more elements follow; reach them by selector or text');
  const refs = Object.fromEntries(
    nodes.map(({ ref, tagName, role, name }) => [ref, { tag: tagName, text: name, role }]),
  );
  return { snapshot: lines.join('\n'), refs };
}

function toLine({ ref, role, name, tagName, inputType, interactive }: SnapshotNode): string {
  const note =
    tagName === 'iframe'
      ? 'UNSUPPORTED_OOPIF: its contents have no refs'
      : (inputType ?? (interactive && role === 'text' && 'clickable'));
  return `[${ref}] ${role} ${JSON.stringify(name)}${note ? ` (${note})` : ''}`;
}
