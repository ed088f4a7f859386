// Uses an app without knowing what it is for: fills its fields and presses each of its buttons once.
// Only what is wrong in every app is found like this. What a press should do, the journeys tell.
import type { Finding, TestStep } from '../../contracts/self-test/report.ts';
import { fill, PAUSE_MS } from '../journeys/actions.ts';
import { Miss } from '../journeys/journey-page.ts';
import type { Control } from '../journeys/page/controls.ts';
import { findDeadButtons } from './inspect-page.ts';
import type { OwnSources } from './own-sources.ts';
import type { TestedPage } from './tested-page.ts';

/** Without the time in which the app downloads or converts something. */
const MAX_WALK_MS = 2_500;
/** However slow the computer is. */
const MIN_ACTIONS = 4;
/** In the page's own time, in which many apps wait for a pause before they save or search. */
const REACTION_MS = 500;
/** To get back to a control that another one had shown. */
const MAX_PRESSES = 3;

const ENTRY = 'KivoStrell self-test';
const ENTRY_NUMBER = 73;
const EXAMPLE_URL = 'https://example.com/kivostrell-self-test';
const url = /https?:\/\/[^\s"'，。、)）】\]]+/i;
const takesUrl = /url|uri|link|链接|网址|地址/i;

export class Walk {
  readonly steps: TestStep[] = [];
  readonly findings: Finding[] = [];
  /** Of all controls that it has come across. */
  readonly labels = new Set<string>();
  readonly #page: TestedPage;
  readonly #sources: OwnSources;
  /** The one that the user has named. */
  readonly #address: string | undefined;
  #hasTypedAddress = false;
  readonly #presses = new Map<string, number>();
  /** By button: the one whose press has shown it. */
  readonly #openers = new Map<string, string | undefined>();
  /** By button: what a mouse has hit instead. */
  readonly #covers = new Map<string, string>();
  #hasReached = false;

  constructor(page: TestedPage, sources: OwnSources, goal: string) {
    this.#page = page;
    this.#sources = sources;
    [this.#address] = url.exec(goal) ?? [];
  }

  /** What the page says is about the user's own address. */
  get hasTypedAddress(): boolean {
    return this.#hasTypedAddress && !this.#page.wasHeldBack;
  }

  async note(action: string): Promise<void> {
    this.steps.push({ action, text: await this.#page.do('shownText') });
  }

  add(...findings: Finding[]): void {
    for (const { kind, subject, ...facts } of findings) {
      if (this.findings.some((one) => one.kind === kind && one.subject === subject)) continue;
      const place = this.#sources.find(subject);
      this.findings.push({ kind, subject, place, step: this.steps.at(-1), ...facts });
    }
  }

  async pressAll(): Promise<void> {
    const spentMs = () => performance.now() - this.#page.workedMs;
    const end = spentMs() + MAX_WALK_MS;
    let last: Control | undefined;
    for (let count = 0; count < MIN_ACTIONS || spentMs() < end; count++) {
      const controls = await this.#page.do('list');
      for (const { label } of controls) this.labels.add(label);
      const buttons = controls.filter(isButton);
      if (buttons.some((one) => !this.#openers.has(keyOf(one)))) {
        this.add(...(await findDeadButtons(this.#page)));
      }
      const keys = buttons.map(keyOf);
      const newKeys = keys.filter((key) => !this.#openers.has(key));
      const lastKey = last && keyOf(last);
      for (const key of newKeys) this.#openers.set(key, lastKey);
      if (lastKey !== undefined && !keys.includes(lastKey)) {
        // "Clicks: 1" is "Clicks: 0" after its press. Several such are others, as the answers of a quiz.
        const [renamed, ...others] = newKeys.filter((key) => isSameButNumbers(key, lastKey));
        if (renamed !== undefined && others.length === 0) this.#presses.set(renamed, 1);
      }
      const empty = controls.filter(({ kind, value }) => kind === 'field' && !value);
      for (const field of empty) await this.#fill(field);
      // The address is for the button that follows it.
      const link = controls.findIndex((one) => one.kind === 'field' && isForUrl(one));
      const next = this.#choose([...controls.slice(link + 1), ...controls].filter(isButton));
      const field = empty.find(({ options }) => options.length === 0);
      if (next) await this.#press(next);
      else if (field && buttons.length === 0) await this.#pressEnter(field);
      else return this.#checkCovers();
      last = next;
    }
  }

  /** Only once each button has been tried: on a slow computer, the walk ends before. */
  #checkCovers(): void {
    const [cover] = this.#covers.values();
    if (!cover || this.#hasReached) return;
    this.add({ kind: 'covered', subject: cover, isDoubtful: this.#page.wasHeldBack });
  }

  /** One that was not pressed yet, or one behind which there is such a button. */
  #choose(buttons: Control[]): Control | undefined {
    const isNew = (key: string) => !this.#presses.has(key);
    const openers = [...this.#openers].flatMap(([key, opener]) => (isNew(key) ? [opener] : []));
    // What was there from the start has no opener: any tab may lead back to it.
    const canOpen = (key: string) => openers.includes(key) || openers.includes(undefined);
    return (
      buttons.find((one) => isNew(keyOf(one))) ??
      buttons.find((one) => {
        const key = keyOf(one);
        return canOpen(key) && (this.#presses.get(key) ?? 0) < MAX_PRESSES;
      })
    );
  }

  async #fill(field: Control): Promise<void> {
    const address = isForUrl(field) ? this.#address : undefined;
    await this.#attempt(async () => {
      await fill(this.#page, field.id, address ?? valueFor(field));
      if (address) this.#hasTypedAddress = true;
    });
  }

  async #press(control: Control): Promise<void> {
    let cover: string | undefined;
    await this.#act(`press "${control.label}"`, control, async () => {
      const aim = await this.#page.do('aim', control.id);
      cover = aim.cover;
      await this.#page.click([aim.point]);
    });
    const key = keyOf(control);
    // A splash screen goes away on a click, so what it covers gets a second one.
    const isCovered = Boolean(cover) && !this.#covers.has(key);
    if (cover) this.#covers.set(key, cover);
    // Undefined if an earlier step has hidden the control, which is no finding.
    else if (cover === '') this.#hasReached = true;
    if (!isCovered) this.#presses.set(key, (this.#presses.get(key) ?? 0) + 1);
  }

  async #pressEnter(field: Control): Promise<void> {
    await this.#act(`press Enter in "${field.label}"`, field, async () => {
      await this.#fill(field);
      await this.#page.pressKey('Enter');
    });
  }

  /** A control may be covered, refuse the value, or be gone by now. */
  async #attempt(work: () => Promise<void>): Promise<void> {
    await work().catch((error) => {
      if (!(error instanceof Miss) || this.#page.hasHung) throw error;
    });
  }

  async #act(action: string, control: Control, work: () => Promise<void>): Promise<void> {
    const { formLoads } = this.#page;
    await this.#page.do('begin', PAUSE_MS);
    // For a prompt.
    await this.#page.do('answer', ENTRY);
    await this.#attempt(work);
    await this.#page.do('wait', REACTION_MS);
    await this.#page.rest();
    await this.#page.finishWork();
    await this.note(action);
    if (this.#page.formLoads === formLoads) return;
    const place = this.#sources.placeOfControl(control);
    this.add({ kind: 'reloads', subject: control.label, place });
  }
}

const keyOf = ({ label, names }: Control) => `${label} ${names}`;
const isSameButNumbers = (one: string, other: string) =>
  one.replace(/\d+/g, '') === other.replace(/\d+/g, '');
const isForUrl = ({ type, label }: Control) => type === 'url' || takesUrl.test(label);
const isButton = ({ kind }: Control) => kind === 'button';

function valueFor(field: Control): string {
  const { type, min, max, options } = field;
  // Entries of today are the ones that a diary or a budget shows first.
  const now = new Date();
  const today = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
  switch (type) {
    case 'select-one':
      return options[0] ?? '';
    case 'number':
    case 'tel':
      return `${Math.max(Number(min), Math.min(ENTRY_NUMBER, max === '' ? Infinity : Number(max)))}`;
    case 'email':
      return 'self-test@example.com';
    case 'date':
      return today.slice(0, 10);
    case 'datetime-local':
      return today.slice(0, 16);
    case 'month':
      return today.slice(0, 7);
    case 'time':
      return '09:30';
    default:
      return isForUrl(field) ? EXAMPLE_URL : ENTRY;
  }
}
