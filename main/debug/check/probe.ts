import type { ProbeAction } from '../../../contracts/debug/check.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getFlags } from '../../core/flags.ts';
import { readAppStorage } from '../../host-services/app-storage.ts';
import { clampInt } from '../limits.ts';
import { type LivePage, PageTimeout } from '../page/live-page.ts';
import { Finding, requireText } from './finding.ts';

export async function probe(
  live: LivePage,
  action: Exclude<ProbeAction, { kind: 'screenshot' }>,
  timeoutMs: number,
): Promise<unknown> {
  switch (action.kind) {
    case 'query':
      return queryElements(
        live,
        action.params?.selector,
        clampInt(action.params?.limit, 10, 1, 100),
      );
    case 'script':
      return runScript(live, action.params?.code, timeoutMs);
    case 'storage':
      return readStorage(live, action.params?.prefix ?? '');
    default:
      throw new Finding('PROBE_KIND_UNKNOWN', 'Use one of: query, script, storage, screenshot');
  }
}

export function queryElements(live: LivePage, selector: unknown, limit: number) {
  return live.query(requireText(selector, 'params.selector'), limit).catch((error) => {
    if (!/not a valid selector/.test(messageOf(error))) throw error;
    throw new Finding('INVALID_PARAMS', 'Provide a valid CSS selector', { actual: selector });
  });
}

function runScript(live: LivePage, code: unknown, timeoutMs: number): Promise<unknown> {
  if (!getFlags().DEBUG_API_SCRIPT)
    throw new Finding(
      'FEATURE_DISABLED',
      'Script probes are off. Use a query probe or an assertion',
    );
  return live.run(requireText(code, 'params.code'), timeoutMs).catch((error) => {
    if (error instanceof PageTimeout) throw error;
    throw new Finding('PROBE_SCRIPT_THREW', 'Correct the probe script', {
      actual: messageOf(error),
    });
  });
}

async function readStorage(live: LivePage, prefix: string) {
  const narrow = (values: object) =>
    Object.fromEntries(Object.entries(values).filter(([key]) => key.startsWith(prefix)));
  return {
    app: narrow(await readAppStorage(live.entry.appId)),
    local: narrow(await live.run<object>('({ ...localStorage })')),
  };
}
