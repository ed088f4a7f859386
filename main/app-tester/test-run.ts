// One test of one app: what it has done, seen and found.
import type { Check, Finding, SelfTestReport, TestStep } from '../../contracts/self-test/report.ts';
import { says } from './choose-controls.ts';
import type { OwnSources } from './own-sources.ts';
import type { Control } from './page-kit.ts';
import type { Moment, TestedPage } from './tested-page.ts';

/** Something that must still hold after the page was loaded anew. */
interface Expectation {
  holds(): Promise<boolean>;
  finding: Finding;
}

/** A clock has moved by then, and a slow result is there. */
const SLOW_MS = 1_200;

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
  /** What comes now is not the app's usual use, so its words don't count. */
  isExploring = false;
  /** The buttons that led to the form, to find the way back after a load. */
  readonly way: string[] = [];
  readonly #texts = new Set<string>();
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

  note(action: string, { text, dialogs }: Moment): void {
    const words = [text, ...dialogs].join('\n');
    this.steps.push({ action, text: words });
    if (!this.isExploring) this.#texts.add(words);
  }

  async press(control: Control, limitMs?: number): Promise<Moment> {
    await this.page.do('press', control.id);
    await this.page.rest(limitMs);
    const after = await this.page.look();
    this.note(`press "${control.label}"`, after);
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
    this.#expectations.push(expectation);
    return hasWritten || this.loadAnew();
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

  /** Goes the way to an entry again, if the page doesn't show it at once. */
  async shows(name: string): Promise<boolean> {
    let look = await this.page.look();
    const isThere = () => contains(look.text, name) || contains(look.values, name);
    for (const label of isThere() ? [] : this.way) {
      const step = (await this.page.do('controls')).find((one) => one.label === label);
      if (step) look = await this.press(step);
    }
    return isThere();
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

const countsAsEffect = [
  'text',
  'markup',
  'openDialog',
  'signals',
  'writes',
  'requests',
  'outwardCalls',
] as const;

/** Whether a user would notice something, or find something stored, sent or downloaded. */
export const hasEffect = (before: Moment, after: Moment) =>
  countsAsEffect.some((name) => before[name] !== after[name]) ||
  before.canvases.join() !== after.canvases.join() ||
  before.dialogs.length !== after.dialogs.length;
