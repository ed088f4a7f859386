import { messageOf } from '../../contracts/message-of.ts';
import { getBridgeContext } from '../im/bridge-context.ts';
import { imPorts } from '../im/ports.ts';
import { followSleep } from '../im/power.ts';
import { pushToShell } from '../ipc/push.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { deleteWechatToken, readWechatConfig, readWechatToken } from './config.ts';
import { beginWechatQr, pollWechatQr, qrFailure } from './qr-login.ts';
import { WechatSupervisor } from './supervisor.ts';

/** Returns the program's one supervisor. */
export function registerWechatIPC(): WechatSupervisor {
  const supervisor = new WechatSupervisor({
    getBridgeContext: () => getBridgeContext('wechat'),
    onStatus(status) {
      pushToShell('wechat:status', status);
      imPorts.onBotStatus();
    },
  });
  followSleep(supervisor);

  handle('wechat:start', () => supervisor.start());
  handle('wechat:auto-start', () => supervisor.autoStart());
  handle('wechat:stop', () => {
    supervisor.stop();
    return { ok: true };
  });
  handleOrReject('wechat:status', () => supervisor.status);
  handle('wechat:config-load', () => ({
    ok: true,
    config: readWechatConfig(),
    hasToken: !!readWechatToken(),
  }));
  handle('wechat:qr-begin', beginWechatQr);
  handleOrReject('wechat:qr-poll', (request) =>
    pollWechatQr(request?.sessionKey).catch((error) => qrFailure(messageOf(error))),
  );
  handle('wechat:credential-delete', () => {
    deleteWechatToken();
    return { ok: true };
  });
  return supervisor;
}
