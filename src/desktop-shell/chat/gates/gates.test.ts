import { beforeEach, expect, test, vi } from 'vitest';
import type { KivoAgentRunRequest } from '../../../../contracts/ipc/engine.ts';
import { sendAbort } from '../../../bridge/run-dispatch.ts';
import { startEngine } from '../../../model-config/engine-start.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import type { ActiveGateData } from '../../../store/ui/gate-slice.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { answerGate } from './answer-gate.ts';
import { confirmGate, optionOnTimeout, permissionGate } from './gate-data.ts';

const sent: unknown[] = [];
vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => {}, removeItem: () => {} });
vi.stubGlobal('desktopAPI', {
  kivoagentGetEnvModelConfig: async () => ({ provider: 'openai', model: 'm', hasApiKey: true }),
  kivoagentStart: async () => ({ ok: true }),
  kivoagentRun: async ({ message, appId, op, routeAgentId }: KivoAgentRunRequest) =>
    void sent.push([message, appId, op, routeAgentId]),
  kivoagentGiveUpRun: async (...run: unknown[]) => void sent.push(run),
  kivoagentConfirmAction: async (...answer: unknown[]) => void sent.push(answer),
  commandApproval: { respond: async (answer: unknown) => void sent.push(answer) },
});

beforeEach(async () => {
  sendAbort();
  sent.length = 0;
  useUIStore.getState().setLocale('en');
  await startEngine();
});

test('confirm and permission requests become gates with their danger options flagged', () => {
  const confirm = {
    toolUseId: 't1',
    toolName: 'terminal',
    title: 'Run it?',
    description: 'rm -r old',
    options: [
      { id: 'reject', label: 'No' },
      { id: 'approve', label: 'Yes' },
      { id: 'always', label: 'Always', style: 'danger' },
    ],
  };
  expect(confirmGate({ ...confirm, timeoutMs: 45_500 }, 'kivoagent-1')).toEqual({
    id: 't1',
    type: 'confirm',
    title: '⚠️ Run it?',
    detail: ['rm -r old'],
    options: [
      { id: 'reject', label: 'No', variant: 'danger' },
      { id: 'approve', label: 'Yes', variant: 'default' },
      { id: 'always', label: 'Always', variant: 'danger' },
    ],
    defaultIndex: 1,
    countdown: 46,
    meta: { toolUseId: 't1', toolName: 'terminal', agentId: 'kivoagent-1' },
  });
  const permission = {
    permissionId: 'p1',
    title: 'Read a file',
    description: 'Outside',
    targets: ['/a', '/b'],
    grantOptions: ['once', 'deny', 'other'],
  };
  useUIStore.getState().setLocale('zh');
  const gate = permissionGate(permission);
  expect(gate.detail).toEqual(['Outside', '', '  • /a', '  • /b']);
  expect(gate.options.map(({ label }) => label)).toEqual(['允许一次', '拒绝', 'other']);
  expect('countdown' in gate).toBe(false);
  expect(optionOnTimeout(gate)?.id).toBe('deny');
});

test('silence declines a tool call or leaves it open, and continues a paused build', () => {
  const options = ['approve', 'reject', 'deny'].map((id) => ({ id, label: id }));
  const timedOut = (...options: { id: string; label: string }[]) =>
    optionOnTimeout(confirmGate({ toolUseId: 't', title: '', options }, 'kivoagent-1'))?.id;
  expect(timedOut(...options)).toBe('reject');
  expect(timedOut(...options.slice(0, 1))).toBeUndefined();
  expect(optionOnTimeout({ id: 'p', type: 'pause', title: '', options })?.id).toBe('approve');
});

test('an answer is routed to its requester and its outcome is recorded', async () => {
  const pause = { appId: 'app.a', op: 'debug' };
  const cases: [
    Partial<ActiveGateData>,
    option: string,
    text: string,
    unknown[],
    label?: string,
  ][] = [
    [{ type: 'confirm', meta: { toolUseId: 't' } }, 'approve', '', [['t', true]]],
    [{ type: 'confirm', meta: { toolUseId: 't' } }, 'anything', '', [['t', false]]],
    [
      { type: 'command-approval', meta: { reqId: 'r' } },
      'session',
      '',
      [{ reqId: 'r', decision: 'session' }],
    ],
    [
      { type: 'permission', meta: { permissionId: 'p' } },
      'once',
      '',
      [
        [
          '<!--KIVO_ACTION_RESPONSE:{"permissionId":"p","grant":"once"}-->',
          'main-chat',
          'chat',
          'kivoagent-1',
        ],
      ],
    ],
    // Without an agent id the response cannot be routed.
    [
      { type: 'permission', meta: { permissionId: 'p', appId: 'app.a' } },
      'once',
      '',
      [],
      'Cancelled',
    ],
    [
      { type: 'pause', meta: pause },
      'modify',
      'Blue',
      [
        [
          '<!--KIVOSTRELL_REQUEST:{"op":"debug","appId":"app.a","skill":"kivostrell-debug","bundle":"stable"}-->\nBlue',
          'app.a',
          'debug',
          'edit:app.a:kivoagent-1',
        ],
      ],
    ],
    [
      { type: 'pause', meta: { appId: 'app.a', op: 'create' } },
      'modify',
      '',
      [['Continue', 'app.a', 'chat', 'edit:app.a:kivoagent-1']],
    ],
    [{ type: 'pause', meta: pause }, 'cancel', '', []],
    [{ type: 'pause', meta: { ...pause, action: 'resume' } }, 'restart', '', [['app.a', true]]],
    [{ type: 'pause', meta: { ...pause, action: 'resume' } }, 'cancel', '', [['app.a', false]]],
  ];
  for (const [index, [gate, option, text, expected, label = '✓ Done']] of cases.entries()) {
    sendAbort();
    sent.length = 0;
    const whole: ActiveGateData = {
      id: `g${index}`,
      type: 'pause',
      title: '',
      options: [],
      ...gate,
    };
    useUIStore.getState().setActiveGate(whole);
    answerGate(whole, option, text, '✓ Done');
    await vi.waitFor(() => expect(sent, `${index} ${option}`).toEqual(expected));
    const { activeGate, respondedGates } = useUIStore.getState();
    expect([activeGate, respondedGates[whole.id]]).toEqual([null, label]);
  }
});

test('a message whose run broke off before an answer gets a word if the user gives it up', () => {
  const { addMessage, getMessages } = useChatStore.getState();
  addMessage(MAIN_CHAT_BUCKET, { role: 'user', content: 'What time is it?' });
  const meta = { action: 'resume', appId: 'main-chat', agentId: MAIN_CHAT_BUCKET };
  for (let count = 0; count < 2; count++) {
    answerGate({ id: 'r', type: 'pause', title: '', options: [], meta }, 'cancel', '', 'Cancel');
    const { role, content } = getMessages(MAIN_CHAT_BUCKET).at(-1) ?? {};
    expect([role, content]).toEqual(['assistant', 'Stopped']);
  }
  expect(getMessages(MAIN_CHAT_BUCKET)).toHaveLength(2);
});
