import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppSurfaceState } from '../../../contracts/ipc/app-view.ts';
import {
  APP_BRANCH_SWITCHED_EVENT,
  APP_BRANCH_SWITCHING_EVENT,
  APP_CONTENT_UPDATED_EVENT,
  dispatchAppEvent,
} from '../../store/apps/app-events.ts';
import { SurfaceDriver } from './surface-driver.ts';
import type { SurfaceContent } from './surface-rules.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('window', new EventTarget());
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const settle = () => vi.runAllTimersAsync();

/** A driver, and a main process whose view is at `kind` with revision "1". A load takes a second. */
function setUp(kind?: AppSurfaceState['location']['kind']) {
  const main = { kind, paint: 'content', loadError: '', loads: [] as string[], paintWaits: 0 };
  const content: SurfaceContent = { html: 'one', manifest: { id: 'a', name: 'A' }, revision: '1' };
  const notices: Record<string, (notice: object) => void> = {};
  vi.stubGlobal('desktopAPI', {
    async appViewLoad(_appId: string, html: string) {
      main.loads.push(html);
      await new Promise((resolve) => setTimeout(resolve, 1000));
      main.kind = 'headless';
      return { ok: !main.loadError, error: main.loadError };
    },
    async appViewSelectMainSurface() {
      const ok = ['headless', 'suspended', 'main-slot'].includes(main.kind ?? '');
      if (ok) main.kind = 'main-slot';
      return { ok };
    },
    appViewGetSurfaceState: async () =>
      main.kind && { appId: 'a', appRevision: '1', location: { kind: main.kind } },
    appViewWaitForPaint: async () => ({
      ok: false,
      status: main.paint,
      attempts: ++main.paintWaits,
    }),
    onAppAutoRecover: (listener: () => void) => void Object.assign(notices, { recover: listener }),
  });
  const driver = new SurfaceDriver('a', {
    measure: () => ({ x: 0, y: 0, width: 100, height: 100 }),
    content: () => ({ ...content }),
    refreshFromDisk: async () => {},
    onPageReady() {},
  });
  driver.connect();
  return { driver, main, content, notices, card: () => driver.status.getState().card };
}

test('a live view of the same revision is adopted, any other is loaded', async () => {
  const cases: [Parameters<typeof setUp>[0], revision: string, loads: number, endsAt: string][] = [
    [undefined, '1', 1, 'main-slot'],
    ['suspended', '1', 0, 'main-slot'],
    ['suspended', '2', 1, 'main-slot'],
    ['hibernated', '1', 1, 'main-slot'],
    ['app-window-tab', '1', 0, 'app-window-tab'],
  ];
  for (const [kind, revision, loads, endsAt] of cases) {
    const { driver, main, content, card } = setUp(kind);
    content.revision = revision;
    driver.show();
    await settle();
    expect([main.loads.length, main.kind, card().kind], `${kind}`).toEqual([loads, endsAt, 'none']);
    expect(driver.status.getState().isInAppWindow).toBe(kind === 'app-window-tab');
  }
});

test('a load that ends after the user has left stays hidden, and is not repeated', async () => {
  const { driver, main, card } = setUp();
  const hide = driver.show();
  await vi.advanceTimersByTimeAsync(500);
  hide();
  await settle();
  expect([main.kind, card().kind]).toEqual(['headless', 'none']);
  driver.show()();
  await settle();
  expect(main.loads).toEqual(['one']);
  main.kind = 'hibernated';
  driver.show();
  await settle();
  expect([main.kind, main.loads]).toEqual(['main-slot', ['one', 'one']]);
});

test('an app that was closed while it loaded opens again', async () => {
  for (const [returnsAfterMs, cards] of [
    [100, ['loading', 'none']],
    [1000, ['none', 'none']],
  ] as const) {
    const { driver, main, card } = setUp();
    const hide = driver.show();
    await vi.advanceTimersByTimeAsync(500);
    main.loadError = 'LOAD_CANCELLED';
    hide();
    await vi.advanceTimersByTimeAsync(returnsAfterMs);
    const seen = [card().kind];
    driver.show();
    await vi.advanceTimersByTimeAsync(500);
    main.loadError = '';
    await settle();
    expect([...seen, card().kind]).toEqual(cards);
    expect([main.kind, main.loads.length]).toEqual(['main-slot', 2]);
  }
});

test('only changes that concern the running page reload it', async () => {
  const { driver, main, content, notices } = setUp('suspended');
  driver.show();
  const change =
    (fields: Partial<SurfaceContent>, manifest = {}) =>
    () => {
      Object.assign(content, fields, { manifest: { ...content.manifest, ...manifest } });
      driver.update();
    };
  const announce =
    (appId: string, detail = {}) =>
    () =>
      dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, detail);
  const cases: [name: string, act: () => void, loads: number][] = [
    ['color', change({}, { color: 'red' }), 0],
    ['rename', change({ revision: '2' }, { name: 'B' }), 0],
    ['revision', change({ revision: '3' }), 1],
    ['capabilities', change({}, { capabilities: ['network'] }), 1],
    ['page', change({ html: 'two' }), 1],
    ['update', announce('a'), 1],
    ['another app', announce('b'), 0],
    ['update of the other copy', announce('a', { installMode: 'branch', activeMode: 'main' }), 0],
    ['created into main', announce('a', { op: 'create', installMode: 'main' }), 0],
    ['recovery', () => notices.recover?.({ appId: 'a' }), 1],
  ];
  for (const [name, act, loads] of cases) {
    await settle();
    act();
    await settle();
    expect(main.loads.splice(0).length, name).toBe(loads);
  }
});

test('failures end in a card whose button brings the app back', async () => {
  const { driver, main, card } = setUp();
  main.loadError = 'disk on fire';
  driver.show();
  await settle();
  expect(card()).toEqual({ kind: 'crashed', reason: 'Load/show: disk on fire' });

  Object.assign(main, { loadError: '', paint: 'blank' });
  driver.retry();
  await settle();
  expect([card().kind, main.paintWaits]).toEqual(['error', 4]);
  main.paint = 'capture_timeout_advisory';
  driver.retry();
  await settle();
  expect(card().kind).toBe('none');

  dispatchAppEvent(APP_BRANCH_SWITCHING_EVENT, 'a', { mode: 'main' });
  dispatchAppEvent(APP_BRANCH_SWITCHED_EVENT, 'a', { ok: false, reason: 'locked' });
  expect(card()).toEqual({ kind: 'error', phase: 'switch-main', reason: 'locked' });
});
