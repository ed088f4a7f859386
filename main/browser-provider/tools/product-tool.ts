// What the Browser app's own tools have in common.
import type { HostOwnedTool, HostOwnedToolContext } from '@kivostrell/agent-sdk/host';
import type { z } from 'zod';
import { messageOf } from '../../../contracts/message-of.ts';
import { getBrowserWebBridgeTab } from '../../browser-host/tab-commands.ts';
import { type BrowserRun, findBrowserRun } from '../browser-run.ts';
import { findLatestSnapshotId } from '../snapshot.ts';
import {
  assertUsable,
  audit,
  awaitTarget,
  ensureBrowserOpen,
  errorCodeOf,
  PRODUCT_TOOL_METADATA,
  type Tab,
} from '../tab-access.ts';
import { parseArguments, toJsonSchema } from './arguments.ts';

/** By protocol version. */
export const CONTRACT_VERSIONS = {
  '3A': 'browser-tools.v1.1',
  '3B': 'browser-tools.v1.2',
  '3C': 'browser-tools.v1.3',
} as const;

export interface ToolCall extends HostOwnedToolContext {
  browserRun: BrowserRun;
  /** Set once the tool has found its tab, for the audit. */
  tab?: Tab;
}

/** `run` throws errors that start with their code. */
export function defineProductTool<Shape extends z.ZodRawShape>(tool: {
  name: string;
  description: string;
  protocolVersion?: keyof typeof CONTRACT_VERSIONS;
  input: Shape;
  run(args: z.infer<z.ZodObject<Shape>>, call: ToolCall): object | Promise<object>;
}): HostOwnedTool {
  const { name, description, protocolVersion, input, run } = tool;
  return {
    def: { name, description, inputSchema: toJsonSchema(input, protocolVersion) },
    async execute(args, context) {
      const call: ToolCall = { ...context, browserRun: findBrowserRun(context.runId) };
      try {
        const parsed = parseArguments(input, protocolVersion, args);
        await ensureBrowserOpen(context.appId);
        const data = await run(parsed, call);
        audit(call, name, call.tab, undefined, PRODUCT_TOOL_METADATA);
        return { ok: true, data };
      } catch (error) {
        const message = messageOf(error);
        audit(call, name, call.tab, message, PRODUCT_TOOL_METADATA);
        const code = errorCodeOf(message);
        return { ok: false, error: message.startsWith(code) ? message : `${code}: ${message}` };
      }
    },
  };
}

/** Tabs of other apps are never found. */
export function findTab(call: ToolCall, tabHandle: string): Tab {
  const tab = getBrowserWebBridgeTab(call.appId, tabHandle);
  if (!tab) throw new Error('TAB_NOT_FOUND: no Browser tab has this handle');
  return tab;
}

/** For tools that work inside the page: it must be the run's own, allowed, and the one that the agent saw. */
export async function resolvePageTab(
  call: ToolCall,
  seen: { tabHandle?: string; tabGeneration?: number; snapshotId?: string },
): Promise<Tab> {
  const tab = await awaitTarget(call.browserRun);
  call.tab = tab;
  if (seen.tabHandle && seen.tabHandle !== tab.tabHandle) {
    findTab(call, seen.tabHandle);
    throw new Error('BROWSER_NOT_ACTIVE: target tab is not the active tab');
  }
  assertUsable(tab);
  if (seen.tabGeneration !== undefined) assertGeneration(tab, seen.tabGeneration);
  if (seen.snapshotId && seen.snapshotId !== findLatestSnapshotId(tab.page)) {
    throw new Error('STALE_TAB_GENERATION: this is not the latest snapshot of the tab');
  }
  return tab;
}

export function assertGeneration({ tabGeneration }: Tab, expected: number): void {
  if (tabGeneration === expected) return;
  throw new Error(`STALE_TAB_GENERATION: expected ${expected}, current ${tabGeneration}`);
}

export function assertNotLoading({ page }: Tab): void {
  if (page.isLoading) throw new Error('PAGE_LOADING: target page is still loading');
}
