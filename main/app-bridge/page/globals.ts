import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { PageMember, PageMembers } from '../../../contracts/app-bridge/page-members.ts';
import type { Callback, Calls, Untyped } from './calls.ts';
import type { Context } from './context.ts';

export interface GlobalsData {
  members: PageMembers;
  memoryMembers: PageMembers;
  browserMembers: readonly string[];
  /** Actions that are refused in the page unless the app declares one of these capabilities. */
  checkedInPage: Record<string, readonly string[]>;
  runtimeBindings: Record<string, string>;
}

/** Builds and exposes the page globals. Sent as source text: no imports or outer variables. */
export function exposeGlobals(
  bridge: BridgeWorld,
  calls: Calls,
  { getContext, declaresAny, storageCache }: Context,
  otherMembers: Record<string, Callback>,
  data: GlobalsData,
): void {
  const browserMembers = data.browserMembers.map((name) => [
    `browser.${name}`,
    (...args: unknown[]) => calls.request(`kivostrell:browser:${name}`, ...args),
  ]);
  bridge.expose(
    ['kivostrell', 'quarnstrell'],
    nest({
      ...toFunctions(data.members),
      ...Object.fromEntries(browserMembers),
      ...otherMembers,
      invoke,
      getContext,
      reloadApp: () => calls.request('app-view:reload-calling-app'),
      'storage.getCached': (key: string) => storageCache.get(key) ?? null,
    }),
  );
  bridge.expose('kivostrellBridge', nest(toFunctions(data.memoryMembers)));
  bridge.expose('_parentRef', {
    postMessage: (message: unknown) => calls.send('kivo:message', message),
  });
  bridge.expose('runtime', data.runtimeBindings);
  void greetDeviceBroker();

  function invoke(action: string, payload?: Untyped): Promise<unknown> {
    const reply = calls.invoke(action, payload);
    const [, , verb] = /^(storage|host\.storage|db)\.(set|remove)$/.exec(action) ?? [];
    if (!verb) return reply;
    return reply.then((outcome) => {
      if (outcome?.ok) storageCache.set(payload.key, verb === 'set' ? payload.value : undefined);
      return outcome;
    });
  }

  function toFunctions(members: PageMembers): Record<string, Callback> {
    return Object.fromEntries(Object.entries(members).map(([path, row]) => [path, sending(row)]));
  }

  function sending([action, ...fields]: PageMember): Callback {
    const needs = data.checkedInPage[action];
    return (...args) => {
      if (needs && !declaresAny(needs)) {
        const message = `${needs.join(' or ')} capability required`;
        return Promise.resolve({ __error: 'PERMISSION_DENIED', message, required: needs });
      }
      if (fields.length === 0) return invoke(action, args[0] ?? {});
      const parts = fields.map((name, at) => (name === '...' ? args[at] : { [name]: args[at] }));
      return invoke(action, Object.assign({}, ...parts));
    };
  }

  /** Turns `{ 'a.b': f }` into `{ a: { b: f } }`. */
  function nest(members: Record<string, unknown>): object {
    const root: Untyped = {};
    for (const [path, member] of Object.entries(members)) {
      const names = path.split('.');
      const last = names.pop() ?? '';
      names.reduce((parent, name) => (parent[name] ??= {}), root)[last] = member;
    }
    return root;
  }

  /** A failure is silent: device calls then carry the broker's own error. */
  async function greetDeviceBroker(): Promise<void> {
    for (let attempt = 1; attempt <= 3; attempt++) {
      const reply = await calls.invoke('broker.ready', {}).catch(() => undefined);
      if (reply?.ok === true) return;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}
