// Assembles the script that runs in every app page before the page's own, in an isolated world.
import type { Bridge } from '@kivostrell/desktop-runtime/interface';
import { BROWSER_MEMBERS } from '../../../contracts/app-bridge/browser-members.ts';
import {
  EXACT_POLICIES,
  FEISHU_CAPABILITIES,
} from '../../../contracts/app-bridge/capability-gateway.ts';
import { MEMORY_MEMBERS, PAGE_MEMBERS } from '../../../contracts/app-bridge/page-members.ts';
import { buildRuntimeBindings } from '../../../contracts/shared-libs/runtime-bindings.ts';
import { linkAgents } from './agent-link.ts';
import { openCalls } from './calls.ts';
import { trackContext } from './context.ts';
import { exposeGlobals, type GlobalsData } from './globals.ts';
import { createSubscriptions } from './subscriptions.ts';
import { answerToolCalls } from './tool-calls.ts';

export function buildAppBridge(): Bridge {
  const connectorPolicies = [...EXACT_POLICIES].filter(([name]) => name.startsWith('connectors.'));
  const data: GlobalsData = {
    members: PAGE_MEMBERS,
    memoryMembers: MEMORY_MEMBERS,
    browserMembers: BROWSER_MEMBERS,
    checkedInPage: Object.fromEntries(
      connectorPolicies.map(([action, { anyOf = [] }]) => [action, anyOf]),
    ),
    runtimeBindings: buildRuntimeBindings(),
  };
  const feishu = { all: Object.values(FEISHU_CAPABILITIES), events: [FEISHU_CAPABILITIES.team] };
  // A web site that an app's view ends up on must not act as the app.
  const source = `if (/^https?:/.test(bridge.address)) return;
const calls = (${openCalls})(bridge);
const context = (${trackContext})(bridge);
const members = {
  ...(${createSubscriptions})(bridge, calls, context, ${JSON.stringify(feishu)}),
  ...(${linkAgents})(bridge, calls, context),
};
(${answerToolCalls})(bridge);
(${exposeGlobals})(bridge, calls, context, members, ${JSON.stringify(data)});`;
  return { source };
}
