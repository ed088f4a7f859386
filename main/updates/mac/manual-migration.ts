// An update that cannot be installed in place: the user gets its disk image instead.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { UpdateClientOptions } from '@kivostrell/desktop-runtime/updates/client';
import { downloadVerified, isSecure } from '@kivostrell/desktop-runtime/updates/download';
import type { UpdateInfo } from '@kivostrell/desktop-runtime/updates/feed';
import type {
  ManualInstallerDownload,
  ManualMigrationState,
} from '../../../contracts/ipc/desktop-update.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getDesktop } from '../../core/desktop.ts';
import { getDownloadsFolder } from '../../core/downloads-folder.ts';
import { pushToShell } from '../../ipc/push.ts';
import { askToDownloadInstaller } from '../dialogs.ts';
import { describeFailure } from '../texts.ts';
import { type IdentityConflict, readField } from './identity.ts';

const installerTypes = [
  '',
  'application/octet-stream',
  'application/x-apple-diskimage',
  'binary/octet-stream',
];

/** A new target gets a new record, so a download for the old one no longer changes the state. */
interface Target {
  state: ManualMigrationState;
  info: UpdateInfo;
  download?: Promise<void> | undefined;
}

export class ManualMigration {
  readonly #releases: Pick<UpdateClientOptions, 'baseUrl' | 'fetch'>;
  readonly #declinedVersions = new Set<string>();
  #target: Target | undefined;

  constructor(releases: Pick<UpdateClientOptions, 'baseUrl' | 'fetch'>) {
    this.#releases = releases;
  }

  get state(): ManualMigrationState | null {
    return this.#target?.state ?? null;
  }

  /** Resolves when the user has answered, or at once if they have declined this version before. */
  async enter(info: UpdateInfo, conflict: IdentityConflict, { forcePrompt = false }) {
    const { version } = info;
    const earlier = this.state?.version === version ? this.state.download : undefined;
    const download = earlier?.state === 'downloading' ? undefined : earlier;
    const dmgUrl = this.#findInstallerUrl(info);
    const idle = { state: 'idle', progress: null } as const;
    const state = { version, ...conflict, dmgUrl, download: download ?? idle };
    this.#target = { state, info };
    if (forcePrompt || !this.#declinedVersions.has(version)) await this.remind();
    else pushToShell('update-manual-migration-required', state);
  }

  leave(): void {
    this.#target = undefined;
  }

  async remind(): Promise<void> {
    const { state } = this;
    if (!state) return;
    pushToShell('update-manual-migration-required', state);
    if (!(await askToDownloadInstaller(state))) this.#declinedVersions.add(state.version);
    else this.downloadInstaller().catch((error) => console.warn('[updater]', messageOf(error)));
  }

  /** Only opens the installer if it is already there. Concurrent callers share one download. */
  async downloadInstaller(): Promise<ManualMigrationState | null> {
    const target = this.#target;
    if (!target) return null;
    if (!target.download && findInstaller(target)) return this.openInstaller();
    target.download ??= this.#download(target).finally(() => {
      target.download = undefined;
    });
    await target.download;
    return this.state;
  }

  async openInstaller(): Promise<ManualMigrationState> {
    const target = this.#target;
    const filePath = target && findInstaller(target);
    if (!filePath) throw new Error('manual installer has not been downloaded');
    const failure = await getDesktop().openPath(filePath);
    if (failure) throw new Error(failure);
    this.#report(target, { state: 'opened', progress: 100, filePath });
    return target.state;
  }

  async #download(target: Target): Promise<void> {
    const { version, dmgUrl } = target.state;
    const filePath = join(getDownloadsFolder(), installerName(version));
    try {
      if (!dmgUrl) throw new Error('manual installer url missing');
      // Its signature is known not to match ours, so the feed's digest is all that vouches for it.
      const listed = target.info.files.find(({ url }) => this.#toSafeUrl(url) === dmgUrl);
      if (!listed) throw new Error('download failed: the feed has no checksum for the installer');
      this.#report(target, { state: 'downloading', progress: 0, filePath });
      const isAllowed = ({ href }: URL) => this.#toSafeUrl(href) !== undefined;
      const source = { url: new URL(dmgUrl), fetch: this.#releases.fetch, isAllowed };
      await downloadVerified(source, filePath, {
        sha512: listed.sha512,
        acceptsContentType: (header) =>
          installerTypes.includes(header?.split(';')[0]?.trim().toLowerCase() ?? ''),
        onProgress: ({ transferred, total }) => {
          if (!total) return;
          const progress = Math.min(100, Math.round((transferred / total) * 100));
          this.#report(target, { state: 'downloading', progress, filePath });
        },
      });
      this.#report(target, { state: 'downloaded', progress: 100, filePath });
      if (target === this.#target) await this.openInstaller();
    } catch (error) {
      console.warn('[updater] installer download failed:', messageOf(error));
      const reason = await describeFailure(error);
      this.#report(target, { state: 'error', progress: null, filePath, error: reason });
    }
  }

  #report(target: Target, download: ManualInstallerDownload): void {
    target.state = { ...target.state, download };
    if (target === this.#target) pushToShell('update-manual-migration-required', target.state);
  }

  #findInstallerUrl(info: UpdateInfo): string | undefined {
    const field = process.arch === 'arm64' ? 'manualInstallerUrlArm64' : 'manualInstallerUrlX64';
    const declared = [info, info.metadata].map(
      (record) => readField(record, field) ?? readField(record, 'manualInstallerUrl'),
    );
    return [...declared, installerName(encodeURIComponent(info.version))]
      .map((address) => address && this.#toSafeUrl(address))
      .find(Boolean);
  }

  /** Installers come only from the release folder. */
  #toSafeUrl(address: string): string | undefined {
    const base = URL.parse(this.#releases.baseUrl ?? '');
    const url = base && URL.parse(address, base.href);
    return url && isSecure(url) && url.href.startsWith(base.href) ? url.href : undefined;
  }
}

const installerName = (version: string) =>
  `KivoStrell-${version}${process.arch === 'arm64' ? '-arm64' : ''}.dmg`;

/** The verified installer, unless the user has deleted it since. */
function findInstaller({ state: { download } }: Target): string | undefined {
  const isComplete = download.state === 'downloaded' || download.state === 'opened';
  return isComplete && existsSync(download.filePath ?? '') ? download.filePath : undefined;
}
