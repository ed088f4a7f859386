import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import type { WechatSupervisor } from './supervisor.ts';

let supervisor: WechatSupervisor | undefined;

/** Undefined until the shell has used the bot. Loads nothing. */
export const findWechatSupervisor = () => supervisor;

export function start(): Disposer {
  registerOnFirstUse(['wechat'], async () => {
    supervisor = (await import('./channels.ts')).registerWechatIPC();
  });
  return () => supervisor?.stop({ persistDisabled: false });
}
