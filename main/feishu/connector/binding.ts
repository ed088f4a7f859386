// The bot itself: its status, binding a new one, its team config, and claims on its messages.
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  readFeishuConnectorBindingStatus,
  writeFeishuConfig,
  writeFeishuSecret,
} from '../config.ts';
import { getFeishuSupervisor } from '../current-bot.ts';
import type { FeishuEventClaim } from '../event-claims.ts';
import { beginQrRegistration, pollQrRegistration } from '../qr-registration.ts';
import { type FeishuTeamConfig, readTeamConfig, saveTeamConfig } from '../team-config.ts';
import { failure } from './replies.ts';

const toFailure = (error: unknown) => failure(messageOf(error));

export function getFeishuConnectorStatus() {
  const { status, runtime } = getFeishuSupervisor();
  const binding = readFeishuConnectorBindingStatus();
  const { appId, domain } = runtime ?? binding.config ?? {};
  const { bound } = binding;
  return { ok: true, status, binding, bound, runtimeState: status.state, appId, domain };
}

export const autoStartFeishuConnector = async () => ({
  ...(await getFeishuSupervisor().autoStart().catch(toFailure)),
});

export const beginFeishuConnectorQr = async ({ domain }: FeishuInput<'auth.beginQrBinding'>) => ({
  ...(await beginQrRegistration(domain).catch(toFailure)),
});

/**
 * Stores the new bot here, so that the app never sees its secret. The user has to `confirm` it:
 * the app may have shown the code to anyone, and the bot's owner can run commands.
 */
export async function pollFeishuConnectorQr(
  input: FeishuInput<'auth.pollQrBinding'>,
  confirm: (botAppId: string) => Promise<boolean>,
) {
  const result = await pollQrRegistration(input, confirm);
  if (result.status !== 'success') return result;
  const { appSecret, ...bot } = result;
  try {
    writeFeishuSecret('app-secret', appSecret);
    const config = writeFeishuConfig({ ...bot, enabled: true });
    return { ...bot, persisted: true, config, binding: readFeishuConnectorBindingStatus() };
  } catch (error) {
    return { ...toFailure(error), status: 'error' };
  }
}

export function saveFeishuTeamConfig(config: FeishuTeamConfig) {
  saveTeamConfig(config, getFeishuSupervisor().inbox.recentMessages);
  return { ok: true };
}

export const loadFeishuTeamConfig = () => ({ ok: true, config: readTeamConfig() ?? null });

export function registerFeishuEventClaim(appId: string, claim: FeishuEventClaim) {
  getFeishuSupervisor().inbox.claims.register(appId, claim);
  return { ok: true };
}

export function releaseFeishuEventClaim(appId: string) {
  getFeishuSupervisor().inbox.claims.release(appId);
  return { ok: true };
}
