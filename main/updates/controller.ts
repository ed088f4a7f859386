// Keeps the desktop itself current: checks the feed, downloads a newer version and offers it.
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DownloadedUpdate, UpdateClient } from '@kivostrell/desktop-runtime/updates/client';
import type { UpdateInfo } from '@kivostrell/desktop-runtime/updates/feed';
import type { UpdateCheckReply, UpdateState } from '../../contracts/ipc/desktop-update.ts';
import { messageOf } from '../../contracts/message-of.ts';
import {
  coerceUpdateProgress,
  createPendingUpdateProgress,
  type UpdateDownloadProgress,
} from '../../contracts/update-progress.ts';
import { getAppVersion } from '../core/app-version.ts';
import { pushToShell } from '../ipc/push.ts';
import { rebuildApplicationMenu } from '../shell-window/application-menu.ts';
import { getUpdateChannel } from './channel-preference.ts';
import { askToInstall, showDownloadError } from './dialogs.ts';
import { runInstallSequence } from './install-sequence.ts';
import {
  getAppBundlePath,
  isMacPackagedApp,
  isRunningFromApplicationsFolder,
} from './installation.ts';
import { maybeCleanShipItCache, unloadLegacyLaunchAgent } from './mac/clean-up.ts';
import {
  findDeclaredConflict,
  findIdentityConflict,
  type IdentityConflict,
} from './mac/identity.ts';
import { ManualMigration } from './mac/manual-migration.ts';
import { describeFailure, getTranslator } from './texts.ts';
import { isNewerVersion } from './version.ts';

const CHECK_UPDATE_TIMEOUT_MS = 30_000;
const INSTALL_PROMPT_DELAY_MS = 3000;

type ClearReason =
  | 'not-running-from-applications'
  | 'manual-check-not-running-from-applications'
  | 'available-not-an-upgrade'
  | 'manual-clear-bad-update-cache';

export class UpdateController {
  readonly migration: ManualMigration;
  readonly #client: UpdateClient;
  /** Newer than the running version, and verified. */
  #pending: { update: DownloadedUpdate; info: UpdateInfo } | undefined;
  #progress: UpdateDownloadProgress | null = null;
  #download: Promise<void> | undefined;
  #leftoversRemoved: Promise<void> | undefined;
  #isChecking = false;
  #isPrompting = false;
  #isInstalling = false;

  constructor(client: UpdateClient) {
    this.#client = client;
    this.migration = new ManualMigration(client.options);
  }

  get pendingVersion(): string | undefined {
    return this.#pending?.update.version;
  }

  get needsManualInstallation(): boolean {
    return this.migration.state !== null;
  }

  get state(): UpdateState {
    return {
      progress: this.#progress,
      pendingVersion: this.pendingVersion ?? null,
      manualMigration: this.migration.state,
    };
  }

  async checkAtStart(): Promise<void> {
    if (!isRunningFromApplicationsFolder()) {
      console.log('[updater] auto check skipped: KivoStrell is not running from /Applications');
      return this.clearPending('not-running-from-applications');
    }
    void unloadLegacyLaunchAgent();
    await this.#removeLeftovers();
    if (this.#client.options.baseUrl) await this.#check();
  }

  async checkManually(): Promise<UpdateCheckReply> {
    if (!isRunningFromApplicationsFolder()) {
      await this.clearPending('manual-check-not-running-from-applications');
      const path = getAppBundlePath() ?? process.execPath;
      return {
        ok: false,
        error: (await getTranslator())('updates.wrongFolder', { path }),
      };
    }
    if (this.#isChecking) {
      return { ok: false, error: (await getTranslator())('updates.checking') };
    }
    this.#isChecking = true;
    const timeout = Promise.withResolvers<never>();
    const timedOut = new Error('timed out');
    const timer = setTimeout(timeout.reject, CHECK_UPDATE_TIMEOUT_MS, timedOut);
    try {
      // The check goes on after the timeout: a late response still starts the download.
      const { version } = await Promise.race([this.#check(), timeout.promise]);
      const currentVersion = getAppVersion();
      return {
        ok: true,
        hasUpdate: isNewerVersion(version),
        currentVersion,
        remoteVersion: version,
      };
    } catch (error) {
      if (error !== timedOut) {
        console.warn('[updater] check failed:', error);
        return { ok: false, error: await describeFailure(error) };
      }
      const seconds = CHECK_UPDATE_TIMEOUT_MS / 1000;
      return { ok: false, error: (await getTranslator())('updates.timedOut', { seconds }) };
    } finally {
      clearTimeout(timer);
      this.#isChecking = false;
    }
  }

  /** Never rejects. Pushes nothing: the shell learns of it from its next state query. */
  async clearPending(reason: ClearReason): Promise<void> {
    const { cacheFolder } = this.#client.options;
    const purgesSeed = reason === 'manual-clear-bad-update-cache';
    if (!this.#pending && !purgesSeed && !existsSync(join(cacheFolder, 'pending'))) return;
    this.#withdraw();
    const names = ['pending', ...(purgesSeed ? ['update.zip', 'current.blockmap'] : [])];
    await Promise.all(
      names.map((name) =>
        rm(join(cacheFolder, name), { recursive: true, force: true }).catch((error) =>
          console.warn('[updater] pending cache file cleanup failed (non-fatal):', error),
        ),
      ),
    );
    await maybeCleanShipItCache();
    const seed = purgesSeed ? 'purged' : 'preserved';
    console.log(`[updater] cleared pending update cache (${reason}; differential seed ${seed})`);
  }

  async promptInstall(version: string): Promise<void> {
    if (this.#isPrompting || this.#isInstalling || version !== this.pendingVersion) return;
    this.#isPrompting = true;
    const isWanted = await askToInstall(version);
    this.#isPrompting = false;
    if (isWanted) await this.quitAndInstall();
  }

  async quitAndInstall(): Promise<void> {
    if (this.needsManualInstallation) {
      console.warn('[updater] install blocked: manual migration mode is active');
      return this.migration.remind();
    }
    if (!this.#pending) return;
    const { update, info } = this.#pending;
    if (isMacPackagedApp() && !existsSync(update.file)) {
      console.warn('[updater] install blocked: verified downloaded update file is missing');
      return this.#migrate(info, { reason: 'signature-unverified' }, { forcePrompt: true });
    }
    if (this.#isInstalling) {
      console.log('[updater] install request ignored: install already in progress');
      return;
    }
    this.#isInstalling = true;
    await runInstallSequence(this.#client.options.installer, update);
  }

  /** For an ordinary quit: the next start is the new version. */
  installOnQuit(): void {
    if (!this.#pending || this.#isInstalling) return;
    this.#client.options.installer.install(this.#pending.update, { relaunches: false });
  }

  async #check(): Promise<UpdateInfo> {
    const info = await this.#client.check(getUpdateChannel());
    this.#onOffer(info).catch((error) =>
      console.error('[updater] update-available handler failed:', error),
    );
    return info;
  }

  async #onOffer(info: UpdateInfo): Promise<void> {
    if (!isNewerVersion(info.version)) {
      console.warn(
        `[updater] ignoring update-available v${info.version}; current v${getAppVersion()} is same-or-newer`,
      );
      // A running download still needs its folder.
      if (!this.#download) await this.clearPending('available-not-an-upgrade');
      return;
    }
    console.log('[updater] Update available:', info.version);
    this.#progress = createPendingUpdateProgress();
    this.migration.leave();
    pushToShell('update-available', info.version);
    const conflict = isMacPackagedApp() && (await findDeclaredConflict(info));
    if (conflict) return this.#migrate(info, conflict, { forcePrompt: false });
    this.#download ??= this.#downloadAndVerify(info).finally(() => {
      this.#download = undefined;
    });
    await this.#download;
  }

  /** Doesn't wait for its dialogs, so that a new check can download while one is open. */
  async #downloadAndVerify(info: UpdateInfo): Promise<void> {
    // Unpacking this version again replaces its folder, which must not be installed meanwhile.
    if (info.version === this.pendingVersion) {
      this.#pending = undefined;
      rebuildApplicationMenu();
    }
    let update: DownloadedUpdate;
    try {
      await this.#removeLeftovers();
      update = await this.#client.download(info, (report) => {
        this.#progress = coerceUpdateProgress(report);
        pushToShell('update-progress', this.#progress);
      });
    } catch (error) {
      console.error('[updater] downloadUpdate failed:', messageOf(error));
      this.#progress = null;
      const reason = await describeFailure(error);
      pushToShell('update-download-error', reason);
      void showDownloadError(info.version, reason);
      return;
    }
    const { version } = update;
    console.log('[updater] Update downloaded:', version);
    const conflict = isMacPackagedApp() && (await findIdentityConflict(info, update.folder));
    if (conflict) return void this.#migrate(info, conflict, { forcePrompt: true });
    this.#pending = { update, info };
    this.#progress = null;
    this.migration.leave();
    pushToShell('update-downloaded', version);
    rebuildApplicationMenu(version);
    setTimeout(() => this.promptInstall(version), INSTALL_PROMPT_DELAY_MS).unref();
  }

  #migrate(info: UpdateInfo, conflict: IdentityConflict, options: { forcePrompt: boolean }) {
    this.#withdraw();
    return this.migration.enter(info, conflict, options);
  }

  #withdraw(): void {
    this.#pending = undefined;
    this.#progress = null;
    rebuildApplicationMenu();
  }

  /** Once, before this run's first download. */
  #removeLeftovers(): Promise<void> {
    this.#leftoversRemoved ??= this.#client
      .removeLeftovers()
      .catch((error) => console.warn('[updater] clean-up failed (non-fatal):', messageOf(error)));
    return this.#leftoversRemoved;
  }
}
