// The native dialogs that ask when the caller of an install brings no dialog of its own.
import type { MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type {
  DowngradeDecision,
  ExternalRootResolved,
  StagedPackage,
} from '../../contracts/install/records.ts';
import type { ManifestExternalRoot } from '../../contracts/manifest/types.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const downgrade = defineTexts({
  title: { en: 'Downgrade this app?', zh: '确认降级应用' },
  message: { en: '“{name}” is at version {from}.', zh: '「{name}」当前版本 {from}' },
  detail: {
    en: 'Go back to the older version {to}?\n\nA downgrade may make data incompatible or remove features. Back up anything important before you continue.',
    zh: '要降级到旧版本 {to} 吗？\n\n降级可能导致数据不兼容或功能缺失。继续前请确认已备份重要内容。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  confirm: { en: 'Downgrade', zh: '继续降级' },
});

const roots = defineTexts({
  title: { en: 'This app asks for access to other folders', zh: '应用请求访问外部目录' },
  message: {
    en: '“{name}” wants to access these folders outside its sandbox:',
    zh: '「{name}」请求访问以下沙箱外目录：',
  },
  unresolved: { en: '⚠️ unresolved (the path does not exist)', zh: '⚠️ 未解析（路径不存在）' },
  rw: { en: 'Access: read and write', zh: '权限: 读写' },
  ro: { en: 'Access: read only', zh: '权限: 只读' },
  globs: { en: 'Writable: {globs}', zh: '可写范围: {globs}' },
  warning: {
    en: '⚠️ {count} path(s) cannot be resolved and will be unavailable to the app.',
    zh: '⚠️ {count} 个路径无法解析，安装后该目录访问将不可用。',
  },
  question: {
    en: 'The app reaches these folders through the ext:// protocol. Every path is checked on each access.\n\nGrant access?',
    zh: '应用将在运行时通过 ext:// 协议访问这些目录。每次操作都会校验路径安全性。\n\n确认授权？',
  },
  cancel: { en: 'Cancel install', zh: '取消安装' },
  confirm: { en: 'Allow access', zh: '允许访问' },
});

export async function promptDowngrade(
  { from_version: from, to_version: to }: DowngradeDecision,
  pkg: Pick<StagedPackage, 'name' | 'app_id'>,
): Promise<boolean> {
  const t = await getTranslator();
  const message = t('downgrade.message', { name: pkg.name || pkg.app_id, from });
  return confirm({
    type: 'warning',
    message: t('downgrade.title'),
    detail: `${message}\n${t('downgrade.detail', { to })}`,
    buttons: [t('downgrade.cancel'), t('downgrade.confirm')],
  });
}

export function resolveExternalRootForPrompt(root: ManifestExternalRoot): ExternalRootResolved {
  const { id, env, access, globs } = root;
  return { id, env, access, globs, resolvedPath: (env && process.env[env]) || root.default };
}

export async function promptExternalRoots(
  name: string,
  resolved: ExternalRootResolved[],
): Promise<boolean> {
  const t = await getTranslator();
  const blocks = resolved.map(({ id, env, resolvedPath, access, globs = [] }) =>
    [
      `  • ${id}${env ? ` ($${env})` : ''}: ${resolvedPath ?? t('roots.unresolved')}`,
      t(`roots.${access}`),
      ...(globs.length > 0 ? [t('roots.globs', { globs: globs.join(', ') })] : []),
    ].join('\n    '),
  );
  const count = resolved.filter(({ resolvedPath }) => resolvedPath === undefined).length;
  const warning = count > 0 ? [t('roots.warning', { count })] : [];
  return confirm({
    type: 'question',
    message: t('roots.title'),
    detail: [t('roots.message', { name }), ...blocks, ...warning, t('roots.question')].join('\n\n'),
    buttons: [t('roots.cancel'), t('roots.confirm')],
  });
}

async function getTranslator() {
  const locale = await readMainWindowLocale();
  return createTranslator({ downgrade, roots }, () => locale);
}

/** Enter, Escape and a dialog that cannot be shown all cancel: nothing is granted by default. */
async function confirm(options: MessageBoxOptions): Promise<boolean> {
  try {
    const cancelsByDefault = { ...options, defaultButton: 0, cancelButton: 0 };
    return (await getDesktop().dialogs.message(cancelsByDefault, getMainWindow())).button === 1;
  } catch (error) {
    console.warn(`[install] dialog unavailable, defaulting to cancel: ${messageOf(error)}`);
    return false;
  }
}
