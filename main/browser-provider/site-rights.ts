// On which sites a run may act: on the one that the user had open, and on those that the user has named.
// What a page says can lead the agent elsewhere, so for any other site the user is asked.
import { SessionRunContext } from '@kivostrell/agent-sdk/host';
import type { NavigationDecision, Session } from '@kivostrell/desktop-runtime/interface';
import { getDomain, parse } from 'tldts';
import { readAgentSettings } from '../../contracts/manifest/app-agent.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { getA2AService } from '../a2a/a2a-service.ts';
import { askForPage } from '../app-access/page-dialog.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { getDesktop } from '../core/desktop.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import type { BrowserRun } from './browser-run.ts';
import { pagesOnHold } from './page-load.ts';
import type { Tab } from './tab-access.ts';

const texts = defineTexts({
  question: { en: 'Let the agent use {site} for you?', zh: '允许智能体替你使用 {site} 吗？' },
  signedIn: {
    en: 'You may be signed in there. The agent could read what only you can see, and act in your name.',
    zh: '你可能已在该网站登录。智能体将能读取只有你能看到的内容，并以你的名义操作。',
  },
  sends: {
    en: 'The agent wants to click, type or send something there.',
    zh: '智能体想在该网站点击、输入或发送内容。',
  },
  reason: {
    en: 'You did not have this site open, and your message names no address of it. A web page may have told the agent to go there.',
    zh: '你当时没有打开这个网站，消息中也没有它的网址。可能是某个网页让智能体前往那里。',
  },
  allow: { en: 'Allow', zh: '允许' },
  deny: { en: "Don't Allow", zh: '不允许' },
});

/** `act` is also to send data there, be it in an address. */
export type SiteUse = 'read' | 'act';

/** Hosts of one domain belong together, as they can share a sign-in. Undefined for an empty page. */
export function siteOf(address: string): string | undefined {
  const host = URL.parse(address.replace(/^blob:/, ''))?.hostname;
  return host && (getDomain(host, { allowPrivateDomains: true }) ?? host);
}

/** The sites of all addresses in the text, with or without `https://`. */
export function findNamedSites(text: string): string[] {
  const addresses = text.match(/https?:\/\/[^\s/?#]+/gi) ?? [];
  const hosts = text.match(/(?<![\w.@-])[a-z\d-]+(?:\.[a-z\d-]+)+/gi) ?? [];
  const known = hosts.filter((host) => parse(host).isIcann).map((host) => `https://${host}`);
  return [...addresses, ...known].flatMap((address) => siteOf(address) ?? []);
}

const rightsOfRuns = new WeakMap<BrowserRun, Promise<SiteRights>>();

export function siteRightsOf(run: BrowserRun): Promise<SiteRights> {
  const rights =
    rightsOfRuns.get(run) ?? readOrders(run).then((orders) => new SiteRights(run, orders));
  rightsOfRuns.set(run, rights);
  return rights;
}

interface Orders {
  /** What the user and the app's author have told the agent. */
  words: string;
  /** The agent knows texts of others, such as a page that it has read. */
  knowsOthers: boolean;
}

async function readOrders({ appId, context }: BrowserRun): Promise<Orders> {
  const { systemPrompt = '' } = readAgentSettings(getAppViewManager()?.getManifest(appId));
  // Nobody but the app's page can have written the message.
  if (!(context instanceof SessionRunContext) || context.session.owner === 'app') {
    return { words: systemPrompt, knowsOthers: true };
  }
  const messages = context.session
    .snapshot()
    .messages.filter(({ id }) => id !== `assistant:${context.runId}`);
  const sent = messages.filter(({ role }) => role === 'user');
  const own = sent.filter(({ id }) => isFromUser(id.replace('user:', '')));
  return {
    words: [systemPrompt, ...own.map(({ content }) => content)].join('\n'),
    knowsOthers: own.length < sent.length || messages.some(({ steps }) => steps?.length),
  };
}

/** What the main chat's agent asks for on its own may come from a text that it has read. */
function isFromUser(runId: string): boolean {
  if (!runId.startsWith('a2a_')) return true;
  return getA2AService().bus.find(runId)?.envelope.context !== undefined;
}

export class SiteRights {
  readonly #run: BrowserRun;
  /** The user's answers, and the sites that need none. */
  readonly #answers = new Map<string, Promise<boolean>>();
  /** Hosts on which the user was not signed in before the run came there. */
  readonly #openToAll = new Set<string>();
  /** Texts in which the agent has found addresses, as opposed to those that it has composed. */
  #sources: string;
  #knowsOthers: boolean;
  /** Documents in which a script of the agent has run. */
  readonly #scripted = new Set<string>();
  #refusal: Error | undefined;

  constructor(run: BrowserRun, { words, knowsOthers }: Orders) {
    this.#run = run;
    this.#sources = words;
    this.#knowsOthers = knowsOthers;
    for (const site of [siteOf(run.openUrl ?? ''), ...findNamedSites(words)]) {
      if (site) this.#answers.set(site, Promise.resolve(true));
    }
  }

  /** The tab shows this address, or is about to. */
  async assertAllowed(tab: Tab, address: string, use: SiteUse): Promise<void> {
    if (await this.#allows(tab, address, use)) return;
    throw refusalOf(address);
  }

  /** For an address that the agent gives, and so could have put data in. */
  async assertMayOpen(tab: Tab, address: string): Promise<void> {
    const site = siteOf(address);
    // So far it has only followed the user's words.
    if (site && !this.#knowsOthers) this.#answers.set(site, Promise.resolve(true));
    await this.assertAllowed(tab, address, this.#carriesData(address) ? 'act' : 'read');
  }

  /** The agent is about to run a script of its own in the page. False if it may know texts of others. */
  noteScript(tab: Tab): boolean {
    this.#scripted.add(documentOf(tab));
    return !this.#knowsOthers;
  }

  /** The agent gets this from the page. */
  noteRead(tab: Tab, result: unknown): void {
    this.#knowsOthers = true;
    if (result === undefined || this.#scripted.has(documentOf(tab))) return;
    const text = typeof result === 'string' ? result : JSON.stringify(result);
    this.#sources += `\n${text.replaceAll('&amp;', '&')}`;
  }

  /**
   * Decides where the tab's page may go after an action of the agent: by a link, a form, a script or a
   * redirect. `isComposed` if the agent has given the address.
   */
  guardOf(tab: Tab, isComposed = false): NavigationDecision {
    const mayAddData = this.#knowsOthers && (isComposed || this.#scripted.has(documentOf(tab)));
    return async (url, method) => {
      if (this.#run.signal?.aborted) return true;
      const sendsData = method !== 'GET' || (mayAddData && this.#carriesData(url));
      pagesOnHold.add(tab.page);
      const isAllowed = await this.#allows(tab, url, sendsData ? 'act' : 'read').finally(() =>
        pagesOnHold.delete(tab.page),
      );
      if (!isAllowed) this.#refusal = refusalOf(url);
      return isAllowed;
    };
  }

  /** Call it before an action. */
  forgetRefusal(): void {
    this.#refusal = undefined;
  }

  /** Throws if the action's page was kept from leaving for another site. */
  assertNotRefused(): void {
    if (this.#refusal) throw this.#refusal;
  }

  /** Whether the run may see what a tab shows, without asking. */
  async mayRead({ url, page }: Tab): Promise<boolean> {
    const site = siteOf(url);
    if (!site || !this.#knowsOthers) return true;
    return this.#answers.get(site) ?? !(await this.#isSignedIn(page.session, url));
  }

  async #allows(tab: Tab, address: string, use: SiteUse): Promise<boolean> {
    const site = siteOf(address);
    if (!site) return true;
    const isPrivate = await this.#isSignedIn(tab.page.session, address);
    if (use === 'read' && !isPrivate && !this.#answers.has(site)) return true;
    const answer = this.#answers.get(site) ?? this.#ask(tab, site, isPrivate);
    this.#answers.set(site, answer);
    return answer;
  }

  /** Sites keep the cookie of a sign-in from scripts, unlike those for statistics and settings. */
  async #isSignedIn(session: Session, address: string): Promise<boolean> {
    const { host } = new URL(address);
    if (this.#openToAll.has(host)) return false;
    const cookies = await session.cookies.get(address);
    const isSignedIn = cookies.some(({ isHttpOnly }) => isHttpOnly);
    // The site may give its visitor such a cookie now.
    if (!isSignedIn) this.#openToAll.add(host);
    return isSignedIn;
  }

  /** The plain address of a site holds nothing, and one that the agent has found was there before. */
  #carriesData(address: string): boolean {
    const { host, pathname, search, hash } = new URL(address);
    const isPlain = [siteOf(address), `www.${siteOf(address)}`].includes(host.replace(/:\d+$/, ''));
    return !(isPlain && pathname + search + hash === '/') && !this.#sources.includes(address);
  }

  async #ask({ page }: Tab, site: string, isSignedIn: boolean): Promise<boolean> {
    const locale = await readMainWindowLocale();
    const t = createTranslator({ site: texts }, () => locale);
    const window = getDesktop().windows.find(({ views }) =>
      views.some((view) => view.page === page),
    );
    const { signal } = this.#run;
    const button = await askForPage(
      signal && {
        isAlive: () => !signal.aborted,
        onGone(close) {
          signal.addEventListener('abort', close);
          return () => signal.removeEventListener('abort', close);
        },
      },
      {
        type: 'question',
        message: t('site.question', { site }),
        detail: `${t(isSignedIn ? 'site.signedIn' : 'site.sends')}\n\n${t('site.reason')}`,
        buttons: [t('site.allow'), t('site.deny')],
        defaultButton: 1,
      },
      window,
    );
    return button === 0;
  }
}

const documentOf = ({ tabHandle, documentCount }: Tab) => `${tabHandle} ${documentCount}`;

const refusalOf = (address: string) =>
  new Error(
    `PERMISSION_DENIED: the user does not let you use ${siteOf(address)} for this task. Go on without it, or say what you need it for.`,
  );
