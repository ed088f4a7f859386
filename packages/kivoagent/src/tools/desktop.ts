// Tools backed by the desktop: app data and the inspection of running apps.
import { z } from 'zod';
import type { AppDataProvider } from '../interface.ts';
import { askToGive, askToRunIn } from './leaving.ts';
import { defineTool, type EngineTool, shorten } from './tool.ts';
import { isUnaskedText } from './unasked-texts.ts';

const json = (value: unknown) => shorten(JSON.stringify(value, null, 1) ?? 'nothing');
const appId = z.string().min(1).describe('The id of an installed app.');

/** Keyed by the provider operation that each tool needs. */
export const appDataTools = {
  listApps: defineTool({
    name: 'app_list',
    description:
      'Lists the installed apps, and those that the user has deleted. Only they can open an app in the window or delete it: by a click or right click on it in the sidebar.',
    phase: 'reading',
    input: z.object({}),
    async run(_input, { host, known }) {
      const { apps = [] } = (await host.appDataProvider?.listApps()) ?? {};
      const installed = json(
        apps.map(({ description, ...app }) =>
          isUnaskedText(app.appId, app.name, host, known) ? app : { ...app, description },
        ),
      );
      const deleted = host.appDataProvider?.listDeletedApps?.() ?? [];
      if (deleted.length === 0) return installed;
      return `${installed}\nDeleted, but their data are still there: ${json(deleted)}\nIf the user wants such an app back, make it again under its id: writing its manifest.json tells you how.`;
    },
  }),
  queryAppDb: defineTool({
    name: 'app_db_query',
    description: 'Reads an app’s database with one SELECT statement.',
    phase: 'reading',
    input: z.object({
      app_id: appId,
      sql: z.string().min(1),
      params: z.array(z.union([z.string(), z.number(), z.boolean(), z.null()])).optional(),
    }),
    run: async ({ app_id, sql, params }, { host }) =>
      json(await host.appDataProvider?.queryAppDb?.(app_id, sql, params)),
  }),
  listAppStorage: defineTool({
    name: 'app_storage_list',
    description:
      'Lists what an app keeps in its key-value storage. Of a long value, it shows only the beginning: app_state_read can read the rest, in parts if need be.',
    phase: 'reading',
    input: z.object({ app_id: appId, prefix: z.string().optional() }),
    run: async ({ app_id, prefix }, { host }) =>
      json(await host.appDataProvider?.listAppStorage?.(app_id, prefix)),
  }),
  readAppState: defineTool({
    name: 'app_state_read',
    description: 'Evaluates a JavaScript expression in the page of a running app.',
    phase: 'probing',
    input: z.object({ app_id: appId, expression: z.string().min(1) }),
    changedApp: ({ app_id }) => app_id,
    async run({ app_id, expression }, call) {
      const options = { isOffline: call.known.holdsOthers };
      return (
        (await askToRunIn(app_id, expression, call)) ??
        json(await call.host.appDataProvider?.readAppState?.(app_id, expression, options))
      );
    },
  }),
} as const satisfies Partial<Record<keyof AppDataProvider, EngineTool>>;

const options = z.record(z.string(), z.unknown()).default({});

export const debugTools = [
  defineTool({
    name: 'debug_check',
    description: `Checks an open app. Without options it reports script errors, a blank page or a hang. Options: baseline "clean" reloads the app first (use it after an edit); actions, a list of {type:"validate",mode:"syntax"|"render",html?}, {type:"probe",kind:"query"|"storage"|"screenshot",params:{selector?}} or {type:"assert",kind:"dom"|"network"|"console",params:{selector,exists?,count?,visible?,enabled?,text?}}.`,
    phase: 'verifying',
    input: z.object({ app_id: appId, options }),
    run: async (input, { host }) =>
      json(await host.debugProvider?.check(input.app_id, input.options)),
  }),
  defineTool({
    name: 'debug_inspect',
    description: `Gathers evidence of an open app. Options: preset (triage, ui_bug, perf_bug, regression) or up to five scopes (errors, health, context, feedback, patches, console, network, performance, layout, capability, config, and one of dom, timeline, artifacts, baseline_diff); run_id; filter {contains, sinceTs}.`,
    phase: 'probing',
    input: z.object({ app_id: appId, options }),
    run: async (input, { host }) =>
      json(await host.debugProvider?.inspect(input.app_id, input.options)),
  }),
  defineTool({
    name: 'debug_simulate',
    description: `Operates an open app on the user's real data, and stops at the first step that fails. Steps: {type:"click"|"dblclick"|"hover",target}, {type:"type",target,value}, {type:"keypress",key,modifiers?}, {type:"scroll",delta_y,target?}, {type:"drag",from,to}, {type:"upload",target,files}, {type:"wait",event:"selector"|"dom_idle"|"network_idle",selector?}, {type:"assert",kind:"visible"|"enabled",selector}. A target is {selector}, {text} or {xy:{x,y}}. Dialogs are dismissed. What the user has typed into a form and not sent is left out of your entry: give it all that it needs. Options: timeout_ms, abort_on_navigate.`,
    phase: 'probing',
    input: z.object({
      app_id: appId,
      steps: z.array(z.record(z.string(), z.unknown())).min(1),
      options,
    }),
    changedApp: ({ app_id }) => app_id,
    async run({ app_id, steps, options }, call) {
      const entered = steps.flatMap(({ value, key, files }) => [value, key, files].flat());
      const unsent = await askToGive(app_id, entered.filter(Boolean).join('\n'), call);
      return unsent ?? json(await call.host.debugProvider?.simulate(app_id, { steps, options }));
    },
  }),
  defineTool({
    name: 'debug_preview',
    description:
      'Rates the risk of a patch without applying it. Options: dry_run true, and patch {selector, html, css, js}.',
    phase: 'verifying',
    input: z.object({ app_id: appId, options }),
    run: async (input, { host }) =>
      json(await host.debugProvider?.preview(input.app_id, input.options)),
  }),
  defineTool({
    name: 'debug_doc',
    description: 'Explains a rule that a check has named.',
    phase: 'reading',
    input: z.object({ ruleId: z.string().min(1) }),
    run: async (input, { host }) => json(await host.debugProvider?.doc(input)),
  }),
  defineTool({
    name: 'debug_fetch_ref',
    description:
      'Reads evidence that an earlier reply only refers to. Options: slice {offset, limit}, query {contains}.',
    phase: 'reading',
    input: z.object({ run_id: z.string().min(1), ref_id: z.string().min(1), options }),
    run: async (input, { host }) =>
      json(await host.debugProvider?.fetchRef(input.run_id, input.ref_id, input.options)),
  }),
];

/** What a probe enters into the app. */
function textGiven({ features, journeys }: Record<string, unknown>): string {
  const valuesIn = (given: unknown): string[] =>
    typeof given === 'object' && given !== null
      ? Object.entries(given).flatMap(([name, one]) =>
          name === 'value' ? String(one) : valuesIn(one),
        )
      : [];
  return [...valuesIn(features), journeys ? JSON.stringify(journeys) : ''].join('\n').trim();
}

const onlyTried = 'This was a trial in a copy: the user’s app and its data are as before.';

export const probeTools = [
  defineTool({
    name: 'probe_app',
    description:
      'Looks into a live app, which need not be open. The fields of `request` by action: `interaction-batch` {features: [{name, steps: [{type: click|input|wait|readText|scroll, selector, value, ms, deltaY}]}], snapshotAfter?: {querySelectors, storage, consoleErrors}}: the steps run in a copy of the app, data included, which your later probes see too. isolationMode "persistent" changes the app itself, and enters nothing more after a step that fails. What the user has typed into a form and not sent is left out of your entry: give it all that it needs; `query` {selectors, includeHtml?}; `script` {code, timeoutMs?}, only to read: until a batch has opened such a copy, it runs in the app itself, on the user\'s data; `storage`; `screenshot`; `journeys` {journeys?}: goes through an empty copy as the app\'s journeys.json says, or these in its format.',
    phase: 'probing',
    input: z.object({
      app_id: appId,
      action: z.enum(['interaction-batch', 'query', 'script', 'storage', 'screenshot', 'journeys']),
      request: z.record(z.string(), z.unknown()).default({}).describe('The fields of the action.'),
    }),
    // The others work on a copy, or only read.
    changedApp: ({ app_id, action, request }) =>
      action === 'script' || request.isolationMode === 'persistent' ? app_id : undefined,
    async run({ app_id, action, request }, call) {
      const { host, known, request: run } = call;
      // Also for a copy, which may load pages.
      const unsent =
        action === 'script'
          ? await askToRunIn(app_id, String(request.code), call)
          : await askToGive(app_id, textGiven(request), call);
      if (unsent) return unsent;
      const given = { ...request, action, isOffline: known.holdsOthers };
      const result = await host.appProbeProvider?.probeApp(app_id, given, run);
      const { base64Png, ...rest } = (result ?? {}) as { base64Png?: string };
      if (action === 'interaction-batch' && request.isolationMode !== 'persistent') {
        return `${json(result)}\n${onlyTried}`;
      }
      return base64Png
        ? { content: json(rest), images: [{ mediaType: 'image/png', data: base64Png }] }
        : json(result);
    },
  }),
];
