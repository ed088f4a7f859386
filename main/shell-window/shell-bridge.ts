// The preload script that exposes `desktopAPI`, the instance id and the agent channel to our pages.
import { bridgeSource } from '@kivostrell/desktop-runtime';
import type { Bridge, BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import { desktopApiTable } from '../../contracts/ipc/desktop-api.ts';
import type { DesktopApiRow, DesktopApiTable, DesktopApiValues } from '../../contracts/ipc/rows.ts';
import { getFlags } from '../core/flags.ts';
import {
  getFeedbackServiceUrl,
  getOfficialOrigin,
  getReleasesBase,
} from '../core/service-addresses.ts';
import { APP_AGENT_PAGE, SHELL_PAGE, SHELL_SUB_FRAMES } from '../core/shell-address.ts';

interface ShellBridgeData {
  table: DesktopApiTable;
  values: DesktopApiValues;
  instanceId: string | null;
  addresses: readonly string[];
  /** Gets the agent channel only. */
  agentPage?: string;
}

export function buildShellBridge(): Bridge {
  return {
    source: bridgeSource<ShellBridgeData>(installShellBridge, {
      table: desktopApiTable,
      values: {
        platform: process.platform,
        mainChatIframePreload: getFlags().MAIN_CHAT_IFRAME,
        feedbackServiceUrl: getFeedbackServiceUrl(),
        officialOrigin: getOfficialOrigin(),
        hasUpdateFeed: getReleasesBase() !== '',
      },
      instanceId: process.env.KIVOSTRELL_INSTANCE || null,
      addresses: [SHELL_PAGE, ...SHELL_SUB_FRAMES],
      agentPage: APP_AGENT_PAGE,
    }),
    subFrames: SHELL_SUB_FRAMES,
  };
}

/** Sent to the page as source text, so it must not use imports or outer variables. */
export function installShellBridge(bridge: BridgeWorld, data: ShellBridgeData): void {
  type Listener = (...args: unknown[]) => unknown;
  // Any other page loaded in this window, such as an app's, gets no bridge.
  if (!data.addresses.includes(bridge.address)) return;

  bridge.expose('__kivostrellAgentIpc', buildAgentChannel());
  if (bridge.address === data.agentPage) return;
  bridge.expose('desktopAPI', buildMembers(data.table, ''));
  bridge.expose('__KIVOSTRELL_INSTANCE__', data.instanceId);

  function buildMembers(table: DesktopApiTable, path: string): Record<string, unknown> {
    const members = Object.entries(table).map(([name, entry]) => [
      name,
      typeof entry.kind === 'string'
        ? buildMember(entry as DesktopApiRow, path + name)
        : buildMembers(entry as DesktopApiTable, `${path}${name} `),
    ]);
    return Object.fromEntries(members);
  }

  function buildMember(row: DesktopApiRow, path: string): unknown {
    switch (row.kind) {
      case 'call':
        return (...args: unknown[]) => bridge.call(row.channel, ...args);
      case 'switch-mode':
        return (appId: string, mode: string) => switchMode(row.channel, appId, mode);
      case 'send':
        return (...args: unknown[]) => bridge.send(row.channel, ...args);
      case 'value':
        return data.values[row.name];
      case 'on':
        return (listener: Listener) =>
          bridge.on(row.channel, (payload) => {
            try {
              listener(payload);
            } catch (error) {
              if (!row.onThrow) throw error;
              if (row.onThrow === 'log') console.error(`[preload] ${path} handler threw:`, error);
            }
          });
    }
  }

  /** Every `switching` event is followed by exactly one `switched` event with the outcome. */
  async function switchMode(channel: string, appId: string, mode: string): Promise<unknown> {
    const announce = (event: string, outcome?: object) =>
      dispatchEvent(
        new CustomEvent(`kivostrell:app-branch-${event}`, { detail: { appId, mode, ...outcome } }),
      );
    announce('switching');
    // Yield so that the app's view can start its transition before the request goes out.
    await new Promise((resolve) => setTimeout(resolve, 0));
    try {
      const reply = await bridge.call(channel, appId, mode);
      announce('switched', reply as object);
      return reply;
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      announce('switched', { ok: false, reason });
      throw error;
    }
  }

  /** The agent transport is restricted to a single channel. */
  function buildAgentChannel() {
    const channel = 'kivostrell.agent';
    const removals = new WeakMap<Listener, () => void>();
    return {
      send(name: string, payload: unknown) {
        if (name === channel) bridge.send(channel, payload);
        else console.warn('[preload][agent-ipc] blocked channel:', name);
      },
      on(name: string, listener: Listener) {
        if (name !== channel) return;
        const remove = bridge.on(channel, (payload) => void listener(undefined, payload));
        removals.set(listener, remove);
      },
      off(name: string, listener: Listener) {
        if (name !== channel) return;
        removals.get(listener)?.();
        removals.delete(listener);
      },
    };
  }
}
