// One test of one app: what it has done, seen and found.
import type { Check, Finding, SelfTestReport, TestStep } from '../../contracts/self-test/report.ts';
import type { WatchedCall } from '../app-bridge/call-watch.ts';
import { says } from './choose-controls.ts';
import type { Entry } from './enter.ts';
import type { OwnSources } from './own-sources.ts';
import type { Control } from './page-kit.ts';
import type { Moment, TestedPage } from './tested-page.ts';
import { findJoinedNumbers, findMissingValue, findPrefixed } from './wrong-values.ts';

/** Something that must still hold after the page was loaded anew. */
interface Expectation {
  holds(): Promise<boolean>;
  finding: Finding;
}

/** A clock has moved by then, and a slow result is there. */
const SLOW_MS = 1_200;
const MAX_OTHER_VIEWS = 6;
const OTHER_VIEW_REST_MS = 400;

export class TestRun {
  readonly page: TestedPage;
  readonly sources: OwnSources;
  /** What the user asked for. */
  readonly goal: string;
  readonly url: string;
  readonly findings: Finding[] = [];
  readonly checks = new Set<Check>();
  readonly steps: TestStep[] = [];
  /** Something other than the goal's own example was typed. */
  hasInventedInput = false;
  /** What the first button that saves anything has saved, if the page seems to have lost it. */
  savedByButton: { button: Control; calls: readonly WatchedCall[]; loadedAt: number } | undefined;
  /** An entry that was saved without a trace on the page. */
  unseenEntry: Entry | undefined;
  /** The entry was found again in another view than the first. */
  isElsewhere = false;
  /** An entry is marked as done. */
  hasTicked = false;
  /** What comes now is not the app's usual use, so its words don't count. */
  isExploring = false;
  /** The buttons that led to the form, to find the way back after a load. */
  readonly way: string[] = [];
  readonly #texts = new Set<string>();
  /** What the page has shown outside of its fields, and in them. */
  readonly #shown = new Set<string>();
  readonly #numbers = new Set<string>();
  #lastText = '';
  #expectations: Expectation[] = [];

  constructor(page: TestedPage, sources: OwnSources, goal: string) {
    this.page = page;
    this.sources = sources;
    this.goal = goal;
    this.url = /https?:\/\/[^\s"'，。、)）】\]]+/i.exec(goal)?.[0] ?? '';
  }

  /** Whether entries are meant to last. A game forgets its guesses. */
  get keepsEntries(): boolean {
    const isGame = /guess|quiz|\bgame|猜|测验|游戏/i.test(
      `${this.goal} ${this.page.runtime.page.title}`,
    );
    return !isGame && this.sources.storesEntries();
  }

  find(kind: Finding['kind'], subject: string, control?: Control | string): void {
    const place = typeof control === 'object' ? this.sources.placeOfControl(control) : control;
    this.findings.push({ kind, subject, place, action: this.steps.at(-1)?.action });
  }

  /** For what may be right: the app's author is asked. */
  doubt(kind: Finding['kind'], subject: string, control?: Control): void {
    this.find(kind, subject, control);
    const finding = this.findings.at(-1);
    if (finding) finding.isDoubtful = true;
  }

  /** `added` holds the numbers that the action has brought in. */
  note(action: string, { text, values, dialogs }: Moment, added: readonly string[] = []): void {
    const words = [text, ...dialogs].join('\n');
    this.steps.push({ action, text: words });
    if (!this.isExploring) this.#texts.add(words);
    this.#shown.add(text).add(values);

    for (const number of added) this.#numbers.add(number);
    const joined =
      findJoinedNumbers(this.#lastText, text, added) ?? findPrefixed(text, this.#numbers);
    if (joined) this.findOnce('joined-numbers', joined);
    const missing = findMissingValue(text, this.sources.pageText);
    if (missing) this.findOnce('missing-value', missing);
    this.#lastText = text;
  }

  async startOver(): Promise<void> {
    await this.page.load();
    this.way.length = 0;
    this.#lastText = (await this.page.look()).text;
  }

  /** For what several steps would find again. */
  findOnce(kind: Finding['kind'], subject: string, control?: Control): void {
    if (!this.findings.some((one) => one.kind === kind)) this.find(kind, subject, control);
  }

  hasShown(part: string): boolean {
    return [...this.#shown].some((text) => contains(text, part));
  }

  /** `entered` holds the numbers that were typed for it. */
  async press(
    control: Control,
    limitMs?: number,
    entered: readonly string[] = [],
  ): Promise<Moment> {
    const { id, label } = control;
    await this.page.do('press', id);
    await this.page.rest(limitMs);
    const after = await this.page.look();
    // The keys of a calculator join their digits on purpose.
    const added = /^\W*(?:\d+\W*)?$/.test(label) ? [] : (label.match(/\d+/g) ?? []);
    this.note(`press "${label}"`, after, [...added, ...entered]);
    return after;
  }

  /** Gives a press that seems to have done nothing some more time. */
  async waitForEffect(before: Moment, after: Moment): Promise<Moment> {
    if (hasEffect(before, after)) return after;
    await this.page.do('sleep', SLOW_MS);
    return this.page.look();
  }

  async listButtons(): Promise<Control[]> {
    const controls = await this.page.do('controls');
    return controls.filter(
      (one) =>
        one.kind === 'button' &&
        one.type !== 'link' &&
        !one.coveredBy &&
        !says('refuse', one) &&
        !says('forbidden', one),
    );
  }

  /**
   * What was stored is checked at the end. What was not is checked at once, because the next change
   * may save it along and hide the mistake.
   */
  async expectToLast(hasWritten: boolean, expectation: Expectation): Promise<boolean> {
    if (!this.keepsEntries) return true;
    this.expectLater(expectation);
    return hasWritten || this.loadAnew();
  }

  expectLater(expectation: Expectation): void {
    this.#expectations.push(expectation);
  }

  /** The entries that they are about may rightly be gone. */
  dropExpectations(): void {
    this.#expectations = [];
  }

  /** False if something was lost. */
  async loadAnew(): Promise<boolean> {
    const expectations = this.#expectations;
    if (expectations.length === 0) return true;
    this.#expectations = [];
    await this.page.load();
    this.note('load the page anew', await this.page.look());
    for (const { holds, finding } of expectations) {
      if (await holds()) continue;
      this.findings.push(finding);
      // The others may only follow from it.
      return false;
    }
    return true;
  }

  /** To where the form was. */
  async goTheWay(): Promise<void> {
    for (const label of this.way) {
      const step = (await this.page.do('controls')).find((one) => one.label === label);
      if (step) await this.press(step);
    }
  }

  /** Goes the way to an entry again if the page doesn't show it at once, then through other views. */
  async shows(...names: string[]): Promise<boolean> {
    const isIn = ({ text, values }: Moment) =>
      names.some((name) => contains(text, name) || contains(values, name));
    if (!isIn(await this.page.look())) await this.goTheWay();
    let look = await this.page.look();
    const tried = new Set(this.way);
    // The day of an entry in a calendar.
    const today = `${new Date().getDate()}`;
    while (!isIn(look) && tried.size < this.way.length + MAX_OTHER_VIEWS) {
      const buttons = (await this.listButtons()).filter(
        (one) => !tried.has(one.label) && !says('tidy', one) && !says('accept', one),
      );
      const next = buttons.find(({ label }) => label === today) ?? buttons[0];
      if (!next) return false;
      tried.add(next.label);
      look = await this.press(next, OTHER_VIEW_REST_MS);
    }
    return isIn(look);
  }

  toReport(startedAt: number): SelfTestReport {
    return {
      findings: this.findings,
      checks: [...this.checks],
      steps: this.steps,
      texts: [...this.#texts],
      hadRealInput: !this.hasInventedInput && !this.page.wasHeldBack,
      durationMs: Math.round(performance.now() - startedAt),
    };
  }
}

/** Lists cut long texts, and styles change their case. A number must not be a part of another. */
export function contains(text: string, part: string): boolean {
  if (/^\d+$/.test(part)) return new RegExp(`(?<![\\d.,:])${part}(?!\\d)`).test(text);
  return text.toLowerCase().includes(part.toLowerCase().slice(0, 14));
}

/** Whether a user would notice something at once. */
export const isNoticeable = (before: Moment, after: Moment) =>
  (['text', 'values', 'markup', 'openDialog', 'signals'] as const).some(
    (name) => before[name] !== after[name],
  ) ||
  before.canvases.join() !== after.canvases.join() ||
  before.dialogs.length !== after.dialogs.length;

/** For a comparison in which typing is no effect yet. */
export const withoutFields = (look: Moment): Moment => ({ ...look, values: '' });

/** Also counts what was stored or sent. */
export const hasEffect = (before: Moment, after: Moment) =>
  isNoticeable(before, after) ||
  (['writes', 'requests', 'outwardCalls'] as const).some((name) => before[name] !== after[name]);
