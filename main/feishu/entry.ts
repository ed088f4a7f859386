import type { ApprovalStore } from '../app-access/ports.ts';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { lazy } from '../core/lazy.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

/** Registers the push channel, and takes over the clicks on its confirmation cards. */
export const outbound = lazy(async () =>
  (await import('./outbound/register.ts')).registerFeishuOutboundChannel(),
);

const bot = lazy(async () => {
  await outbound.load();
  return import('./current-bot.ts');
});

/** Undefined until the shell or an app has used the bot. Loads nothing. */
export const findFeishuSupervisor = () => bot.current?.findFeishuSupervisor();

/** The platform's SDK loads later still, with the first connection or request. */
export function start(): Disposer {
  registerOnFirstUse(['feishu'], async () => {
    await bot.load();
    (await import('./channels.ts')).registerFeishuIPC();
  });
  return () => findFeishuSupervisor()?.stop({ persistDisabled: false });
}

/** For the app bridge. */
export const connector = lazy(async () => {
  await bot.load();
  return import('./connector/operations.ts');
});

/** The chats that let an app send them messages. */
export const chatApprovals: ApprovalStore = {
  list: async (appId) =>
    (await (await outbound.load()).listChats(appId)).map((subject) => {
      return { id: subject, kind: 'chat', appId, subject };
    }),
  withdraw: async (appId, id) => (await outbound.load()).revokeApp(appId, id),
};

/** An app that waits for messages would lose its claim if it were hibernated. */
export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => findFeishuSupervisor()?.inbox.claims.has(appId) ?? false,
});
