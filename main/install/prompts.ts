// The native dialogs that ask when the caller of an install brings no dialog of its own.
import type { MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type {
  DowngradeDecision,
  ExternalRootResolved,
  StagedPackage,
} from '../../contracts/install/records.ts';
import { cleanName } from '../../contracts/manifest/clean-names.ts';
import type { ManifestExternalRoot } from '../../contracts/manifest/types.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import type { SameAppAnswer } from './hooks.ts';
import type { Placement } from './new-copies.ts';
import type { InstalledApp } from './same-id.ts';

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

const sameApp = defineTexts({
  title: { en: 'Is this the same app?', zh: '这是同一个应用吗？' },
  detail: {
    en: '“{name}” has the same id as your app “{installed}”.\n\nReplace “{installed}” only if this is a new version of it: the new app takes over its data. Otherwise install the two side by side.',
    zh: '「{name}」与你的应用「{installed}」使用相同的 ID。\n\n仅当它是「{installed}」的新版本时才选择替换：新应用会接管其数据。否则请让两个应用并存。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  other: { en: 'Install side by side', zh: '并存安装' },
  same: { en: 'Replace “{installed}”', zh: '替换「{installed}」' },
});

const leftData = defineTexts({
  title: { en: 'Hand over the data of a deleted app?', zh: '移交已删除应用的数据？' },
  detail: {
    en: '“{name}” claims to be an app that you have deleted, whose data are still here. It may come from another publisher.\n\nHand the data over only if you trust it with them.',
    zh: '「{name}」自称是你已删除的某个应用，而那个应用的数据仍保存在本机。它可能来自其他发布者。\n\n仅当你信任它时才移交这些数据。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  other: { en: 'Install without them', zh: '安装但不移交' },
  same: { en: 'Hand over', zh: '移交' },
});

const replacement = defineTexts({
  title: { en: 'Replace your changes?', zh: '替换你的修改？' },
  unmerged: {
    en: '“{name}” has changes in its Branch that aren’t merged. Version {version} takes their place. Merge first to keep them.',
    zh: '「{name}」的分支应用中有尚未合并的修改，{version} 版将取代它们。如需保留，请先合并。',
  },
  merged: {
    en: 'You have changed “{name}” in Main, and its Branch holds something else. Version {version} takes the place of your changes in Main.',
    zh: '你修改过「{name}」的主应用，而分支应用中是其他内容。{version} 版将取代主应用中的修改。',
  },
  archived: {
    en: 'The replaced version is kept in the folder “app-archives” in the user data folder.',
    zh: '被替换的版本会保存在用户数据文件夹的 app-archives 中。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  confirm: { en: 'Replace', zh: '替换' },
});

const merge = defineTexts({
  title: { en: 'Merge into Main?', zh: '合并到主应用？' },
  detail: {
    en: '“{name}” {version} is in the app’s Branch. Merged, it becomes the stable version of this app. It takes the place of your own version in Main, and may lack your changes.',
    zh: '「{name}」{version} 版在分支应用中。合并后它将成为此应用的稳定版本，并取代主应用中你自己的版本，其中可能缺少你的修改。',
  },
  cancel: { en: 'Keep my version', zh: '保留我的版本' },
  confirm: { en: 'Merge', zh: '合并' },
});

const keptWork = defineTexts({
  title: { en: 'Your changes to “{name}” are kept', zh: '你对「{name}」的修改已保留' },
  detail: {
    en: 'The new version is in Main. Your version is in the Branch: press Edit App to see it, and Merge to go back to it.',
    zh: '新版本在主应用中，你的版本在分支应用中：点击「修改应用」即可查看，合并后可恢复使用你的版本。',
  },
  close: { en: 'OK', zh: '好' },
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

/** In the order of the buttons. */
const sameAppAnswers = ['cancel', 'other', 'same'] as const;

export async function promptSameApp(
  pkg: Pick<StagedPackage, 'name'>,
  { name: installed }: Pick<InstalledApp, 'name'>,
): Promise<SameAppAnswer> {
  const t = await getTranslator();
  const button = await choose({
    type: 'question',
    message: t('sameApp.title'),
    detail: t('sameApp.detail', { name: pkg.name, installed }),
    buttons: sameAppAnswers.map((answer) => t(`sameApp.${answer}`, { installed })),
    defaultButton: sameAppAnswers.indexOf('other'),
  });
  return sameAppAnswers[button] ?? 'cancel';
}

/** `same` lets the app have the data. */
export async function promptLeftData(name: string): Promise<SameAppAnswer> {
  const t = await getTranslator();
  const button = await choose({
    type: 'question',
    message: t('leftData.title'),
    detail: t('leftData.detail', { name }),
    buttons: sameAppAnswers.map((answer) => t(`leftData.${answer}`)),
  });
  return sameAppAnswers[button] ?? 'cancel';
}

export async function promptReplacement(
  { name, app_version: version }: Pick<StagedPackage, 'name' | 'app_version'>,
  loses: NonNullable<Placement['loses']>,
): Promise<boolean> {
  const t = await getTranslator();
  return confirm({
    type: 'warning',
    message: t('replacement.title'),
    detail: `${t(`replacement.${loses}`, { name, version })}\n\n${t('replacement.archived')}`,
    buttons: [t('replacement.cancel'), t('replacement.confirm')],
  });
}

/** For an imported version that is to take the place of what the user has changed. */
export async function promptMerge(name: string, version: string): Promise<boolean> {
  const t = await getTranslator();
  return confirm({
    type: 'question',
    message: t('merge.title'),
    detail: t('merge.detail', { name, version }),
    buttons: [t('merge.cancel'), t('merge.confirm')],
  });
}

export async function tellAboutKeptWork(name: string): Promise<void> {
  const t = await getTranslator();
  await choose({
    type: 'info',
    message: t('keptWork.title', { name }),
    detail: t('keptWork.detail'),
    buttons: [t('keptWork.close')],
  });
}

/** Its texts stand on lines of their own, and must not add any. */
export function resolveExternalRootForPrompt(root: ManifestExternalRoot): ExternalRootResolved {
  const { id, env, access, globs } = root;
  const path = (env && process.env[env]) || root.default;
  return {
    ...{ id, env: env && cleanName(env), access, globs: globs?.map(cleanName) },
    resolvedPath: path && cleanName(path),
  };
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
  const texts = { downgrade, sameApp, leftData, replacement, merge, keptWork, roots };
  return createTranslator(texts, () => locale);
}

type Question = Omit<MessageBoxOptions, 'buttons'> & { buttons: string[] };

const confirm = async (options: Question) => (await choose(options)) === 1;

/**
 * Escape and a dialog that cannot be shown choose the first button, which cancels. Enter does as well,
 * unless the options name another one.
 */
async function choose(options: Question): Promise<number> {
  try {
    const cancelsByDefault = { defaultButton: 0, ...options, cancelButton: 0 };
    const window = getMainWindow();
    // Most answer a click on "Install".
    const request = { ...cancelsByDefault, askedBy: window?.page };
    return (await getDesktop().dialogs.message(request, window)).button;
  } catch (error) {
    console.warn(`[install] dialog unavailable, defaulting to cancel: ${messageOf(error)}`);
    return 0;
  }
}
