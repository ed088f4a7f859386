import { messageOf } from '../../../../contracts/message-of.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { t } from '../../../store/translate.ts';

/** Whether a coding agent is there. Without one it offers to install the outside agent. */
export async function ensureClaudeCodeCliAvailable(): Promise<boolean> {
  const api = desktopAPI();
  if (!api?.cliDetectClaudeCode) return true;
  const found = await api.cliDetectClaudeCode().catch(() => undefined);
  const offer = found?.incompatiblePaths.length
    ? 'installBesideOwn'
    : found?.bundledAvailable
      ? 'installBundled'
      : 'installDownload';
  if (found?.userInstalled || found?.builtIn) return true;
  if (!window.confirm(t(`authoring.${offer}`))) return false;

  if (!api.cliConfirmInstallClaudeCode || !api.cliInstallClaudeCode) {
    window.alert(t('authoring.installUnavailable'));
    return false;
  }
  try {
    const { token } = await api.cliConfirmInstallClaudeCode();
    if (!token) throw new Error('confirmation token unavailable');
    const reply = await api.cliInstallClaudeCode({ token });
    if (!reply.ok) throw new Error(reply.error || 'install failed');
    return true;
  } catch (error) {
    window.alert(t('authoring.installFailed', { reason: messageOf(error) }));
    return false;
  }
}
