// Node only. An authored app is installed first and repaired afterwards: a manifest field that the
// delivery refuses is put into an installable form, or dropped if it is optional.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, trimmed } from '../records.ts';
import { setEntryMetaFields } from './entry-meta.ts';

type Manifest = Record<string, unknown>;

interface CoercionResult {
  changed: boolean;
  /** One line for the user; empty when nothing changed. */
  note: string;
}

export const REQUIRED_FIELDS = ['schema_version', 'id', 'version', 'name', 'entry'];
const unchanged: CoercionResult = Object.freeze({ changed: false, note: '' });

/** Changes at most the one field that the error of `kivoapp deliver` names. Never throws. */
export function coerceManifestForInstall(dir: string, errText: string): CoercionResult {
  const manifest = readManifest(dir);
  const named = parseManifestErrorField(errText);
  if (!manifest || !named) return unchanged;
  const { field, index } = named;

  const text = ['name', 'description'].includes(field) && pickLocalizedText(manifest[field]);
  if (text) {
    manifest[field] = text;
    const result = save(dir, manifest, `manifest.${field} 本地化对象归一为字符串 "${text}"`);
    if (result.changed) syncEntryMetaFields(dir, { [field]: text });
    return result;
  }
  const note = coerceField(manifest, field, index);
  return note ? save(dir, manifest, note) : unchanged;
}

/** Makes the manifest, and its copy in the entry page, carry the target id. Never throws. */
export function alignManifestIdentityForInstall(dir: string, targetAppId: unknown): CoercionResult {
  const id = trimmed(targetAppId);
  const manifest = id && readManifest(dir);
  if (!manifest) return unchanged;
  const oldId = trimmed(manifest.id);
  const hasPageChanged = syncEntryMetaFields(dir, { id });
  const note = `manifest.id ${oldId && oldId !== id ? `从 "${oldId}" ` : ''}对齐为目标 appId "${id}"`;
  if (oldId !== id) return save(dir, { ...manifest, id }, note);
  return hasPageChanged ? { changed: true, note } : unchanged;
}

const demand = String.raw`\s+(?:must|is required|required)\b`;
const subject = String.raw`\b([a-z_]\w*)(?:\[(\d+)\])?`;
const errorPatterns = [
  new RegExp(String.raw`${subject}(?:\.[a-z_]\w*)*${demand}`, 'i'),
  new RegExp(String.raw`${subject}\s+\([^)]*\)${demand}`, 'i'),
];

export function parseManifestErrorField(errText: string) {
  const [, field, index] =
    errorPatterns.map((pattern) => pattern.exec(errText)).find(Boolean) ?? [];
  return field ? { field, index: index === undefined ? undefined : Number(index) } : undefined;
}

/** Changes the manifest in place and returns the note, if there is anything to do. */
function coerceField(manifest: Manifest, field: string, index: number | undefined) {
  const identity = trimmed(manifest.identity);
  if (field === 'id' && !trimmed(manifest.id) && identity) {
    manifest.id = identity;
    delete manifest.identity;
    return `manifest.identity 迁移为标准 manifest.id "${identity}"`;
  }
  if (REQUIRED_FIELDS.includes(field) || !Object.hasOwn(manifest, field)) return undefined;
  const value = manifest[field];
  if (field === 'shared_libs' && Array.isArray(value)) {
    return coerceSharedLibrary(manifest, value, chooseEntry(value, index));
  }
  if (field === 'binaries' && Array.isArray(value)) {
    const at = chooseEntry(value, index);
    const binary: unknown = value[at];
    const lacksTool = isRecord(binary) && binary.source === 'managed_tool' && !trimmed(binary.tool);
    if (lacksTool && trimmed(binary.name)) {
      binary.tool = trimmed(binary.name);
      return `binaries[${at}].tool 补为 "${binary.tool}"（managed_tool 使用 name 作为工具名）`;
    }
  }
  delete manifest[field];
  return `移除无法安装的可选字段 "${field}"`;
}

function coerceSharedLibrary(manifest: Manifest, libraries: unknown[], at: number): string {
  const library = libraries[at];
  const id = isRecord(library) && (trimmed(library.id) || trimmed(library.global));
  if (id) {
    libraries[at] = id;
    return `shared_libs[${at}] 改用 curated 形式 "${id}"（原对象缺必填字段）`;
  }
  if (at < 0 || libraries.length === 1) delete manifest.shared_libs;
  else libraries.splice(at, 1);
  return at < 0 ? '移除无法安装的 shared_libs' : `移除无法安装的 shared_libs[${at}]（缺 id）`;
}

const chooseEntry = (list: unknown[], index = list.length) =>
  index < list.length ? index : list.findIndex(isRecord);

function pickLocalizedText(texts: unknown): string | undefined {
  if (typeof texts !== 'object' || texts === null) return undefined;
  const preferred = ['zh-CN', 'zh', 'en', 'en-US'].map((key) => (texts as Manifest)[key]);
  return [preferred.find(Boolean), ...Object.values(texts)].map(trimmed).find(Boolean);
}

function readManifest(dir: string): Manifest | undefined {
  try {
    const text = readFileSync(join(dir, 'manifest.json'), 'utf8');
    const manifest: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    return isRecord(manifest) ? manifest : undefined;
  } catch {
    return undefined;
  }
}

function save(dir: string, manifest: Manifest, note: string): CoercionResult {
  try {
    writeFileSync(join(dir, 'manifest.json'), JSON.stringify(manifest, null, 2));
    return { changed: true, note };
  } catch {
    return unchanged;
  }
}

/** Returns whether the entry page was rewritten. */
function syncEntryMetaFields(dir: string, fields: Manifest): boolean {
  const path = join(dir, 'index.html');
  try {
    const page = setEntryMetaFields(readFileSync(path, 'utf8'), fields);
    if (page !== undefined) writeFileSync(path, page);
    return page !== undefined;
  } catch {
    return false;
  }
}
