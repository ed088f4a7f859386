import type { AssertAction, DomAssertion } from '../../../contracts/debug/check.ts';
import type { LivePage } from '../page/live-page.ts';
import { Finding } from './finding.ts';
import { queryElements } from './probe.ts';

const MAX_REPORTED = 10;

export async function assert(live: LivePage, action: AssertAction): Promise<unknown> {
  switch (action.kind) {
    case 'dom':
      return assertDom(live, action.params ?? {});
    case 'network': {
      const { contains = '' } = action.params ?? {};
      const requests = (await live.listRequests()).filter(({ url }) => url.includes(contains));
      const failed = requests.filter(({ status }) => status >= 400).slice(0, MAX_REPORTED);
      if (failed.length === 0 && (requests.length > 0 || !contains))
        return { count: requests.length };
      const actual = failed.length > 0 ? failed : 'No such request was made';
      throw new Finding('RENDER_FAILED', 'Inspect the network scope', {
        ruleId: 'ASSERT_NETWORK_FAILED',
        actual,
      });
    }
    case 'console': {
      const { level = 'error', contains = '', max = 0 } = action.params ?? {};
      const entries = (await live.readHook('__kivostrell_console_log')).filter(
        (entry) => entry.level === level,
      );
      const messages = entries
        .map(({ args }) => args.join(' '))
        .filter((text) => text.includes(contains));
      if (messages.length <= max) return { count: messages.length };
      throw new Finding('RENDER_FAILED', 'Inspect the console scope', {
        ruleId: 'ASSERT_CONSOLE_FAILED',
        actual: messages.slice(-MAX_REPORTED),
        expected: { max },
      });
    }
    default:
      throw new Finding('ASSERT_KIND_UNKNOWN', 'Use one of: dom, network, console');
  }
}

async function assertDom(live: LivePage, { selector, ...expected }: DomAssertion) {
  const { count, elements } = await queryElements(live, selector, 1);
  const [first] = elements;
  const { exists = expected.count !== 0, visible, enabled, text } = expected;
  const holds =
    exists === count > 0 &&
    (expected.count ?? count) === count &&
    (visible === undefined || visible === (first?.visible ?? false)) &&
    (enabled === undefined || enabled === first?.enabled) &&
    (text === undefined || (first?.value ?? first?.text)?.includes(text));
  if (holds) return { count };
  throw new Finding('ASSERT_DOM_FAILED', 'Compare the element with the dom scope of inspect', {
    location: { selector },
    expected: { exists, ...expected },
    actual: { count, first },
  });
}
