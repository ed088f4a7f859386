// Drafts the notes of a release from the app's manifest and its last publish snapshot.
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { readOutboundManifest, statOutboundPage } from './outbound.ts';
import { readSnapshot } from './publish-records.ts';

const GENERIC_CHANGE = '功能改进和问题修复';
const LARGE_CHANGE_BYTES = 500;

export function generateChangelog(
  appId: string,
  context?: { hasDna: boolean; currentVersion: string },
): { ok: boolean; changelog: string; error?: string } {
  try {
    const manifest = readOutboundManifest(appId);
    if (!manifest) return { ok: true, changelog: '' };
    const name = isText(manifest.name) ? manifest.name : appId;
    const [description = ''] = textsOf([manifest.description, manifest.summary]);
    const capabilities = textsOf(manifest.capabilities);
    const version = [context?.currentVersion, manifest.version].find(isText) ?? '';
    const lines = context?.hasDna
      ? [`${name} 更新至 v${version}`, ...describeChanges(appId, description, capabilities)]
      : [
          `首次发布 ${name}${version && ` v${version}`}`,
          description,
          listLine('应用能力：', capabilities),
        ];
    return { ok: true, changelog: lines.filter(Boolean).join('\n') };
  } catch (error) {
    return { ok: false, changelog: '', error: messageOf(error) };
  }
}

function describeChanges(appId: string, description: string, capabilities: string[]): string[] {
  const snapshot = readSnapshot(appId);
  const earlier = textsOf(snapshot.capabilities);
  // Without a snapshot, nothing is known about the capabilities of the last release.
  const added = snapshot.version ? capabilities.filter((name) => !earlier.includes(name)) : [];
  const removed = earlier.filter((name) => !capabilities.includes(name));
  const hasNewDescription =
    description && isText(snapshot.description) && snapshot.description !== description;
  const changes = [
    listLine('新增能力：', added),
    listLine('移除能力：', removed),
    hasNewDescription ? '更新了应用描述' : '',
    describePageChange(snapshot.htmlSize, statOutboundPage(appId)?.size),
  ].filter(Boolean);
  return changes.length > 0 ? changes : [GENERIC_CHANGE];
}

function describePageChange(earlierSize: number | undefined, size: number | undefined): string {
  if (size === undefined) return '';
  if (!earlierSize) return GENERIC_CHANGE;
  return Math.abs(size - earlierSize) > LARGE_CHANGE_BYTES ? '较大幅度的代码更新' : '';
}

const listLine = (label: string, names: string[]) =>
  names.length > 0 ? label + names.join('、') : '';

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((item) => typeof item === 'string') : [];
