// Uses an app without knowing what it is for: fills its fields and presses each of its buttons once.
// Only what is wrong in every app is found like this. What a press should do, the journeys tell.
import type { Finding, TestStep } from '../../contracts/self-test/report.ts';
import { findDeadButtons } from './inspect-page.ts';
import type { OwnSources } from './own-sources.ts';
import type { Control } from './page-kit.ts';
import type { TestedPage } from './tested-page.ts';

const MAX_WALK_MS = 2_500;
/** After the main action, which may take longer. */
const REST_MS = 400;
/** To get back to a control that another one had shown. */
const MAX_PRESSES = 3;

const ENTRY = 'KivoStrell self-test';
const ENTRY_NUMBER = 73;
const EXAMPLE_URL = 'https://example.com/kivostrell-self-test';
const url = /https?:\/\/[^\s"'，。、)）】\]]+/i;
const takesUrl = /url|uri|link|链接|网址|地址/i;
/** What an app does with an address, and then with what it has found there. */
const mainAction =
  /解析|获取|抓取|提取|载入|加载|下载|裁剪|保存|处理|生成|转换|上传|发送|运行|执行|开始|导出|提交|parse|get|fetch|resolve|extract|load|download|trim|clip|save|process|generate|convert|upload|send|run|execute|start|export|submit/i;
const followUp = /下载|裁剪|剪辑|保存|导出|处理|开始|download|trim|clip|save|export|process|start/i;

export class Walk {
  readonly steps: TestStep[] = [];
  readonly findings: Finding[] = [];
  /** The request's own address was typed, so what the page then says is about that. */
  hasTypedAddress = false;
  readonly #page: TestedPage;
  readonly #sources: OwnSources;
  readonly #presses = new Map<string, number>();
  /** By button: the one whose press has shown it. */
  readonly #openers = new Map<string, string | undefined>();
  /** By button: what a mouse has hit instead. */
  readonly #covers = new Map<string, string>();
  #hasReached = false;

  constructor(page: TestedPage, sources: OwnSources) {
    this.#page = page;
    this.#sources = sources;
  }

  async note(action: string): Promise<void> {
    this.steps.push({ action, text: await this.#page.do('text') });
  }

  add(...findings: Finding[]): void {
    for (const { kind, subject, ...facts } of findings) {
      if (this.findings.some((one) => one.kind === kind && one.subject === subject)) continue;
      const place = this.#sources.find(subject);
      this.findings.push({ kind, subject, place, step: this.steps.at(-1), ...facts });
    }
  }

  /** Gives the app the address that the user has named, and waits for what becomes of it. */
  async followAddress(goal: string): Promise<void> {
    const [address] = url.exec(goal) ?? [];
    const field = (await this.#page.do('controls')).find(
      (one) => one.kind === 'text' && isForUrl(one),
    );
    if (!address || !field) return;
    await this.#page.do('fill', field.id, address);
    for (const pattern of [mainAction, followUp, followUp, followUp]) {
      const buttons = (await this.#page.do('controls')).filter(isButton);
      const next = buttons.find((one) => pattern.test(one.label) && !this.#presses.has(keyOf(one)));
      if (next) await this.#press(next);
    }
    this.hasTypedAddress = !this.#page.wasHeldBack;
  }

  async pressAll(): Promise<void> {
    const end = performance.now() + MAX_WALK_MS;
    let last: Control | undefined;
    while (performance.now() < end) {
      const controls = await this.#page.do('controls');
      const buttons = controls.filter(isButton);
      if (buttons.some((one) => !this.#openers.has(keyOf(one)))) {
        this.add(...(await findDeadButtons(this.#page)));
      }
      for (const key of buttons.map(keyOf)) {
        if (!this.#openers.has(key)) this.#openers.set(key, last && keyOf(last));
      }
      const field = await this.#fill(controls);
      const next = this.#choose(buttons);
      if (next) await this.#press(next, REST_MS);
      else if (field && buttons.length === 0) await this.#pressEnter(field);
      else break;
      last = next;
    }
    const [cover] = this.#covers.values();
    if (cover && !this.#hasReached) {
      this.add({ kind: 'covered', subject: cover, isDoubtful: this.#page.wasHeldBack });
    }
  }

  /** One that was not pressed yet, or one behind which there is such a button. */
  #choose(buttons: Control[]): Control | undefined {
    const isNew = (key: string) => !this.#presses.has(key);
    const hidden = [...this.#openers].flatMap(([key, opener]) => (isNew(key) && opener) || []);
    return (
      buttons.find((one) => isNew(keyOf(one))) ??
      buttons.find((one) => {
        const key = keyOf(one);
        return hidden.includes(key) && (this.#presses.get(key) ?? 0) < MAX_PRESSES;
      })
    );
  }

  /** Fills the empty fields. Returns the last one. */
  async #fill(controls: Control[]): Promise<Control | undefined> {
    let last: Control | undefined;
    for (const field of controls) {
      if (field.kind === 'choice') await this.#page.do('choose', field.id);
      if (field.kind !== 'text' || field.value) continue;
      await this.#page.do('fill', field.id, valueFor(field));
      last = field;
    }
    return last;
  }

  async #press(control: Control, limitMs?: number): Promise<void> {
    const { formLoads } = this.#page;
    const cover = await this.#page.do('press', control.id);
    await this.#page.rest(limitMs);
    await this.note(`press "${control.label}"`);
    this.#checkLoads(control, formLoads);
    const key = keyOf(control);
    // A splash screen goes away on a click, so what it covers gets a second one.
    const isCovered = cover !== '' && !this.#covers.has(key);
    if (cover) this.#covers.set(key, cover);
    else this.#hasReached = true;
    if (!isCovered) this.#presses.set(key, (this.#presses.get(key) ?? 0) + 1);
  }

  async #pressEnter(field: Control): Promise<void> {
    const { formLoads } = this.#page;
    await this.#page.do('pressEnter', field.id);
    await this.#page.rest(REST_MS);
    await this.note(`press Enter in "${field.label}"`);
    this.#checkLoads(field, formLoads);
  }

  #checkLoads(control: Control, before: number): void {
    if (this.#page.formLoads === before) return;
    const place = this.#sources.placeOfControl(control);
    this.add({ kind: 'reloads', subject: control.label, place });
  }
}

const keyOf = ({ label, names }: Control) => `${label} ${names}`;
const isForUrl = ({ type, label }: Pick<Control, 'type' | 'label'>) =>
  type === 'url' || takesUrl.test(label);
const isButton = ({ kind, type }: Control) => /button|toggle/.test(kind) && type !== 'link';

function valueFor({ type, label, min, max }: Control): string {
  // Entries of today are the ones that a diary or a budget shows first.
  const now = new Date();
  const today = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
  switch (type) {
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
      return isForUrl({ type, label }) ? EXAMPLE_URL : ENTRY;
  }
}
