// Drafts the notes of a release from the app's manifest and its last publish snapshot.
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { readOutboundManifest, statOutboundPage } from './outbound.ts';
import { readSnapshot } from './publish-records.ts';

const LARGE_CHANGE_BYTES = 500;

const changelog = defineTexts({
  first: { en: 'First release of {app}', zh: '首次发布 {app}' },
  update: { en: '{app} is updated to v{version}', zh: '{app} 更新至 v{version}' },
  capabilities: { en: 'Capabilities: {names}', zh: '应用能力：{names}' },
  added: { en: 'New capabilities: {names}', zh: '新增能力：{names}' },
  removed: { en: 'Removed capabilities: {names}', zh: '移除能力：{names}' },
  description: { en: 'New description', zh: '更新了应用描述' },
  largeChange: { en: 'Larger changes to the code', zh: '较大幅度的代码更新' },
  anyChange: { en: 'Improvements and bug fixes', zh: '功能改进和问题修复' },
  separator: { en: ', ', zh: '、' },
});
type Translate = Awaited<ReturnType<typeof getTranslator>>['t'];

async function getTranslator() {
  const locale = await readMainWindowLocale();
  return { locale, t: createTranslator({ changelog }, () => locale) };
}

export async function generateChangelog(
  appId: string,
  context?: { hasDna: boolean; currentVersion: string },
): Promise<{ ok: boolean; changelog: string; error?: string }> {
  try {
    const manifest = readOutboundManifest(appId);
    if (!manifest) return { ok: true, changelog: '' };
    const { locale, t } = await getTranslator();
    const name = nameOfApp(appId, locale);
    const [description = ''] = textsOf([manifest.description, manifest.summary]);
    const capabilities = textsOf(manifest.capabilities);
    const version = [context?.currentVersion, manifest.version].find(isText) ?? '';
    const lines = context?.hasDna
      ? [
          t('changelog.update', { app: name, version }),
          ...describeChanges(appId, { description, capabilities, t }),
        ]
      : [
          t('changelog.first', { app: `${name}${version && ` v${version}`}` }),
          description,
          listLine('capabilities', capabilities, t),
        ];
    return { ok: true, changelog: lines.filter(Boolean).join('\n') };
  } catch (error) {
    return { ok: false, changelog: '', error: messageOf(error) };
  }
}

function describeChanges(
  appId: string,
  { description, capabilities, t }: { description: string; capabilities: string[]; t: Translate },
): string[] {
  const snapshot = readSnapshot(appId);
  const earlier = textsOf(snapshot.capabilities);
  // Without a snapshot, nothing is known about the capabilities of the last release.
  const added = snapshot.version ? capabilities.filter((name) => !earlier.includes(name)) : [];
  const removed = earlier.filter((name) => !capabilities.includes(name));
  const hasNewDescription =
    description && isText(snapshot.description) && snapshot.description !== description;
  const changes = [
    listLine('added', added, t),
    listLine('removed', removed, t),
    hasNewDescription ? t('changelog.description') : '',
    describePageChange(snapshot.htmlSize, statOutboundPage(appId)?.size, t),
  ].filter(Boolean);
  return changes.length > 0 ? changes : [t('changelog.anyChange')];
}

function describePageChange(
  earlierSize: number | undefined,
  size: number | undefined,
  t: Translate,
): string {
  if (size === undefined) return '';
  if (!earlierSize) return t('changelog.anyChange');
  return Math.abs(size - earlierSize) > LARGE_CHANGE_BYTES ? t('changelog.largeChange') : '';
}

const listLine = (key: 'capabilities' | 'added' | 'removed', names: string[], t: Translate) =>
  names.length > 0 ? t(`changelog.${key}`, { names: names.join(t('changelog.separator')) }) : '';

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((item) => typeof item === 'string') : [];
