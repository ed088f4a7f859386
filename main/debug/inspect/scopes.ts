// Where the evidence of each scope comes from. The results are not redacted yet.
import { parseStreamCursor } from '../../../contracts/debug/cursor.ts';
import type { Evidence, InspectOptions, Scope } from '../../../contracts/debug/inspect.ts';
import { getAppPermissions } from '../../app-access/permission-store.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { readJsonlTail } from '../../logs/log-reader.ts';
import { getAppHealthMonitor, getLogFacade } from '../../logs/services.ts';
import { clampInt } from '../limits.ts';
import { type LivePage, READ_TIMEOUT_MS, within } from '../page/live-page.ts';
import { getRunStore } from '../runs.ts';
import { diffAgainstBaseline } from './baseline.ts';
import { type CdpDomNode, MAX_DOM_DEPTH, pruneDomNode } from './prune-dom.ts';

const CONTROLS = 'a[href], button, input, select, textarea, [role=button]';
const MAX_CONTROLS = 40;
const MAX_CONTEXT_CHARS = 4_000;

export interface Inspection {
  live: LivePage;
  appId: string;
  runId: string;
  options: InspectOptions;
}

export const scopeReaders: { [S in Scope]: (inspection: Inspection) => Promise<Evidence[S]> } = {
  errors: ({ live }) => live.readHook('__kivostrell_errors'),
  console: ({ live }) => live.readHook('__kivostrell_console_log'),
  network: ({ live }) => live.listRequests(),
  feedback: ({ appId }) => readJsonlTail(appId, 'feedback'),
  patches: ({ appId }) => readJsonlTail(appId, 'rev-log'),
  artifacts: async ({ runId }) => getRunStore(runId)?.list() ?? [],
  baseline_diff: ({ live, runId }) => diffAgainstBaseline(live, runId),
  config: async ({ appId }) => ({ manifest: getAppViewManager()?.getManifest(appId) ?? null }),

  async health({ live, appId }) {
    const page = await live.readHook('__kivostrell_health').catch(() => null);
    return { page, app: await getAppHealthMonitor().read(appId) };
  },

  async context({ live, appId }) {
    const { title, text } = await live.readOverview();
    const rev = getLogFacade().getAppRevSnapshot(appId);
    return {
      appId,
      rev,
      url: live.entry.page.url.slice(0, 500),
      title,
      visibleText: text.slice(0, MAX_CONTEXT_CHARS),
    };
  },

  async performance({ live }) {
    const { loadMs, elementCount } = await live.readOverview();
    return { lcpMs: await live.readHook('__kivostrell_lcp'), loadMs, elementCount };
  },

  async layout({ live }) {
    const { viewport, overflowsHorizontally } = await live.readOverview();
    return {
      viewport,
      overflowsHorizontally,
      controls: (await live.query(CONTROLS, MAX_CONTROLS)).elements,
    };
  },

  async dom({ live }) {
    const document = live.session.send<{ root: CdpDomNode }>('DOM.getDocument', {
      depth: MAX_DOM_DEPTH,
    });
    const { root } = await within(READ_TIMEOUT_MS, document);
    return { tree: pruneDomNode(root), text: (await live.readOverview()).text };
  },

  async timeline({ live, options }) {
    const {
      tail,
      kinds,
      compact,
      sinceCursor = options.filter?.sinceCursor,
    } = options.timeline ?? {};
    const afterSeq = parseStreamCursor(sinceCursor)?.seq ?? 0;
    const all = await live.readHook('__kivostrell_timeline');
    const matches = all.filter(
      ({ seq, kind }) => seq > afterSeq && (kinds?.includes(kind) ?? true),
    );
    const entries = matches.slice(
      matches.length - clampInt(tail, matches.length, 0, matches.length),
    );
    return compact ? entries.map(({ stack, src, line, col, ...entry }) => entry) : entries;
  },

  async capability({ live, appId }) {
    const declared = live.entry.capabilities;
    return { declared, allowed: await getAppPermissions().filterAllowed(appId, declared) };
  },
};
