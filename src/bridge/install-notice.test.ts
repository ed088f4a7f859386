import { expect, test, vi } from 'vitest';
import { useChatStore } from '../store/chat/chat-store.ts';
import { type NotifyOpts, notifyAndRefresh } from './install-notice.ts';

const page = (lines: number) => Array.from({ length: lines }, () => 'x').join('\n');
const newPkg = (html: string) => ({ html, manifest: {} });

test.for<['create' | 'update', NotifyOpts, object]>([
  ['create', { newPkg: newPkg(page(30)) }, { added: 30, removed: 0, preview: page(20) }],
  ['update', { newPkg: newPkg('\n \nx') }, { added: 0, newLineCount: 3, preview: 'x' }],
  ['update', { previousHtml: page(50), newPkg: newPkg(page(40)) }, { added: 0, removed: 10 }],
  ['create', { newPkg: newPkg('x'.repeat(3000)) }, { preview: `${'x'.repeat(2048)}\n...` }],
])('the card of an install counts and previews the page (%#)', ([op, options, card]) => {
  vi.spyOn(console, 'log').mockReturnValue();
  const showAppUpdateDiff = vi.fn();
  useChatStore.setState({ showAppUpdateDiff });
  notifyAndRefresh('app', op, 'App', options);
  expect(showAppUpdateDiff.mock.calls).toMatchObject([['kivoagent-1', card]]);
});
