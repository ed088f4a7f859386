// The minimum needed to start the browser, so that the program can call this first and load its
// other modules while the browser starts.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { domainOf, setTopName } from './addresses.ts';
import { BrowserProcess } from './browser/browser-process.ts';
import { untilEarlierBrowserEnded } from './browser/earlier-browser.ts';
import { findBrowser } from './browser/find-browser.ts';
import { browserFlags } from './browser/flags.ts';
import { setBrowserPreferences } from './browser/preferences.ts';
import { StartFailure } from './failure.ts';
import { holdProfile, type OtherLaunch } from './instance.ts';
import type { LaunchOptions, Scheme } from './interface.ts';
import { createCertificate } from './server/certificate.ts';
import { PortListener } from './server/port-listener.ts';

export class Launch {
  readonly options: LaunchOptions;
  readonly schemes: readonly Scheme[];
  /** Serves the compositor. */
  readonly compositorListener = new PortListener();
  /** Serves the custom schemes. */
  readonly pageListener = new PortListener();
  readonly certificate = createCertificate('desktop.invalid');
  /** The first browser. Rejects with a `StartFailure`. */
  readonly browser: Promise<BrowserProcess>;
  /** Stores the compositor's app id in this profile, once it is installed. */
  readonly siteIdFile: string;
  /** No browser has used the profile yet. Known once `browser` has resolved. */
  isFresh = false;
  /** False while the program is quitting. */
  acceptLaunch: (launch: OtherLaunch) => boolean = () => true;
  #release: (() => void) | undefined;
  #menuFolder: string | undefined;
  #isDark = false;
  #hasFormerNames = false;

  constructor(options: LaunchOptions) {
    this.options = options;
    this.schemes = (options.schemes ?? []).map((scheme) =>
      typeof scheme === 'string' ? { name: scheme } : scheme,
    );
    this.siteIdFile = join(options.profileFolder, 'compositor.json');
    this.browser = this.#begin();
    this.browser.catch(() => {});
  }

  async #begin(): Promise<BrowserProcess> {
    const { profileFolder, prepareProfile, headless = false } = this.options;
    assertDisplay(headless);
    mkdirSync(profileFolder, { recursive: true, mode: 0o700 });
    this.#release = await holdProfile(profileFolder, (launch) => this.acceptLaunch(launch));
    if (!this.#release)
      throw new StartFailure('ALREADY_RUNNING', 'The program is already running.');
    await untilEarlierBrowserEnded(profileFolder);
    const profile = await prepareProfile?.();
    this.#isDark = profile?.isDark ?? false;
    // Without the stored id, the compositor is looked up, and installed again if need be.
    if (profile?.isDamaged) rmSync(this.siteIdFile, { force: true });
    this.isFresh = !existsSync(join(profileFolder, 'Default'));
    this.#chooseHostNames();
    return this.startBrowser(!this.siteId && this.isFresh);
  }

  /** Profiles without the marker keep the names that their pages' storage is keyed by. */
  #chooseHostNames(): void {
    const marker = join(this.options.profileFolder, 'localhost-names');
    if (this.isFresh) writeFileSync(marker, '');
    this.#hasFormerNames = !existsSync(marker);
    setTopName(this.#hasFormerNames ? 'invalid' : 'localhost');
  }

  /** All page storage is keyed by this id, so it must never change for an existing profile. */
  get siteId(): string | undefined {
    if (!existsSync(this.siteIdFile)) return undefined;
    try {
      const { appId } = JSON.parse(readFileSync(this.siteIdFile, 'utf8'));
      return /^[a-z2-7]{56}$/.test(appId) ? appId : undefined;
    } catch {
      return undefined;
    }
  }

  async startBrowser(mustInstall: boolean): Promise<BrowserProcess> {
    const { profileFolder, browserPath, headless = false } = this.options;
    const flags = browserFlags({
      profileFolder,
      mustInstall,
      isHeadless: headless,
      schemes: this.schemes,
      sitePort: await this.compositorListener.port,
      pagePort: await this.pageListener.port,
      certificateHash: this.certificate.hash,
    });
    const browser = findBrowser(browserPath);
    setBrowserPreferences(profileFolder);
    return new BrowserProcess(browser, flags, {
      // GTK paints a new window until its first frame. The user's own choice comes first.
      ...(this.#isDark && process.platform === 'linux' ? { GTK_THEME: 'Adwaita:dark' } : {}),
      ...process.env,
      ...utf8Locale(),
      ...(this.#hasFormerNames ? proxyBypass(this.schemes) : {}),
      BREAKPAD_DUMP_LOCATION: this.crashFolder,
      ...(mustInstall ? { XDG_DATA_HOME: this.#makeMenuFolder() } : {}),
    });
  }

  /**
   * Installing the compositor creates an unwanted icon and start menu entry; they go to this
   * folder. The browser's tools split paths at spaces, so it cannot be inside the profile.
   */
  #makeMenuFolder(): string {
    this.#menuFolder ??= mkdtempSync(join(tmpdir(), 'desktop-menu-'));
    return this.#menuFolder;
  }

  get crashFolder(): string {
    return join(this.options.profileFolder, 'crashes');
  }

  end(): void {
    this.compositorListener.close();
    this.pageListener.close();
    // Not at once: if the process exits now, the next one must not start during its last steps.
    setImmediate(() => this.#release?.());
    if (this.#menuFolder) rmSync(this.#menuFolder, { recursive: true, force: true });
  }
}

/** Starts the browser at once; hand the result to `startDesktop`. */
export const launchBrowser = (options: LaunchOptions): Launch => new Launch(options);

/** A proxy cannot resolve our own host names. Those below `localhost` need no exception. */
function proxyBypass(schemes: readonly Scheme[]): NodeJS.ProcessEnv {
  const existing = process.env.no_proxy ?? process.env.NO_PROXY;
  const hosts = [existing, ...schemes.map(({ name }) => `.${domainOf(name)}`)];
  return { no_proxy: hosts.filter(Boolean).join(',') };
}

/**
 * Without a UTF-8 locale, the browser finds and saves no file whose name isn't plain ASCII. Over SSH
 * there may be none. One variable that names a locale which isn't installed makes all of them void.
 */
function utf8Locale(): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  return stdout?.trim() === 'UTF-8' && !stderr ? {} : { LC_ALL: 'C.UTF-8' };
}

function assertDisplay(isHeadless: boolean): void {
  if (isHeadless || process.platform !== 'linux') return;
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  throw new StartFailure(
    'NO_DISPLAY',
    'There is no display to open a window on. Start from a desktop session, or run it headless.',
  );
}
