// An agent engine in a temporary folder, with a scripted model and one app to work on.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  createKivoAgentEngine,
  type EngineOptions,
  type KivoAgentEngine,
  type KivoAgentEvent,
  type KivoAgentEventType,
  type RunRequest,
} from '@kivostrell/kivoagent';
import { folderBroker } from './folder-broker.ts';
import { type ModelScript, type ModelServer, startModelServer } from './model-server.ts';

export interface EngineHome {
  engine: KivoAgentEngine;
  server: ModelServer;
  home: string;
  appDir: string;
  /** Runs one message to completion. */
  say(message: RunRequest['message'], more?: Partial<RunRequest>): Promise<KivoAgentEvent[]>;
  start(
    message: RunRequest['message'],
    more?: Partial<RunRequest>,
  ): ReturnType<KivoAgentEngine['run']>;
  close(): Promise<void>;
}

export async function openEngine(
  script: ModelScript | ModelScript['turns'],
  options: Partial<EngineOptions> = {},
  home = mkdtempSync(join(tmpdir(), 'engine-')),
): Promise<EngineHome> {
  const server = await startModelServer(
    Array.isArray(script) || typeof script === 'function' ? { turns: script } : script,
  );
  const appDir = join(home, 'app');
  mkdirSync(appDir, { recursive: true });
  const engine = await createKivoAgentEngine({
    provider: 'custom',
    protocol: 'anthropic',
    model: 'scripted-model',
    apiKey: 'test-key-1234',
    baseUrl: server.url,
    sessionDir: join(home, 'sessions'),
    memoryDir: join(home, 'memory'),
    codeRuntimesDir: join(home, 'code-runtimes'),
    guidesDir: join(home, 'bundles'),
    fileBroker: folderBroker(appDir),
    ...options,
  });
  const start: EngineHome['start'] = (message, more) =>
    engine.run({
      message,
      appId: 'app.local.try',
      op: 'update',
      appDir,
      workspaceDir: home,
      canConfirm: true,
      ...more,
    });
  return {
    engine,
    server,
    home,
    appDir,
    start,
    async say(message, more) {
      const events: KivoAgentEvent[] = [];
      for await (const event of start(message, more)) events.push(event);
      return events;
    },
    async close() {
      await engine.dispose();
      await server.close();
      rmSync(home, { recursive: true, force: true });
    },
  };
}

/** The events of one type. */
export const only = <T extends KivoAgentEventType>(events: KivoAgentEvent[], type: T) =>
  events.filter((event): event is Extract<KivoAgentEvent, { type: T }> => event.type === type);

export const answerOf = (events: KivoAgentEvent[]) =>
  only(events, 'delta')
    .map(({ text }) => text)
    .join('');

export function endOf(events: KivoAgentEvent[]) {
  const [ended, ...others] = only(events, 'run_ended');
  if (!ended || others.length > 0) throw new Error(`${others.length + 1} ends of one run`);
  return ended;
}
