// Runs in the page of an app on a journey: answers its dialogs, and checks what the journey expects.
// All functions throw what was expected, as the end of "you expected …".
import type { StepArgs } from '../../../contracts/journeys/steps.ts';
import type { ServerReply } from '../../app-home/trial-copies.ts';
import type { Clock } from './clock.ts';
import type { ControlKind, Controls } from './controls.ts';
import type { Reader } from './reader.ts';
import type { UndoNotes } from './undo-notes.ts';

export type JourneyKit = ReturnType<typeof createKit>;
type Percent = [x: number, y: number];
/** Or the id of a control that `list` has returned. */
type Label = string | number;

export function createKit(
  clock: Clock,
  {
    normalize,
    findAll,
    parentOf,
    elementAt,
    isShown,
    mix,
    backgroundsOf,
    read,
    withDates,
    toPattern,
  }: Reader,
  { find, aim, reach, isToggle, isOn, list, used }: Controls,
  undoNotes: UndoNotes,
  replies: Record<string, ServerReply>,
) {
  const MAX_COLOUR_DIFFERENCE = 40;
  const PIXELS_PER_MOVE = 5;
  const MIN_RECORDING_MS = 500;
  /** What leaves no trace on the page. */
  const effects: string[] = [];
  const answers: (string | boolean)[] = [];
  let dialogs: string[] = [];
  let openRequests = 0;
  let hasWorkers = false;

  Object.assign(window, {
    alert: (text: unknown) => void dialogs.push(String(text)),
    confirm(text: unknown) {
      dialogs.push(String(text));
      // Models also write a refusal as a text.
      return String(answers.shift()) !== 'false';
    },
    prompt(text: unknown, value: string | null = null) {
      dialogs.push(String(text));
      const answer = answers.length > 0 ? answers.shift() : value;
      return typeof answer === 'boolean' ? (answer ? value : null) : answer;
    },
    print: () => void effects.push('printed'),
  });
  for (const { prototype } of [OscillatorNode, AudioBufferSourceNode]) {
    const { start } = prototype;
    prototype.start = function (...args: [number?]) {
      effects.push('sound');
      start.apply(this, args);
    };
  }
  // Most sounds are played by elements that are in no document, and whose events reach nobody.
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    effects.push('sound');
    return play.call(this);
  };
  addEventListener('play', () => effects.push('sound'), true);
  // It records in real time, and what ends at once holds no sound that could be played.
  const { start: startRecording } = MediaRecorder.prototype;
  MediaRecorder.prototype.start = function (...args) {
    startRecording.apply(this, args);
    openRequests++;
    AbortSignal.timeout(MIN_RECORDING_MS).addEventListener('abort', () => openRequests--);
  };
  // A muted page still speaks.
  SpeechSynthesis.prototype.speak = (speech) => {
    effects.push('sound');
    for (const type of ['start', 'end']) setTimeout(() => speech.dispatchEvent(new Event(type)));
  };

  const RealWorker = window.Worker;
  window.Worker = class extends RealWorker {
    constructor(...args: ConstructorParameters<typeof RealWorker>) {
      super(...args);
      hasWorkers = true;
    }
  };

  const request = window.fetch.bind(window);
  window.fetch = async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    const reply = Object.entries(replies).find(([part]) => url.includes(part));
    if (reply) {
      const [, { status, body }] = reply;
      return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
    }
    openRequests++;
    try {
      return await request(input, init);
    } finally {
      openRequests--;
    }
  };

  const { send } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.send = function (...args) {
    openRequests++;
    this.addEventListener('loadend', () => openRequests--);
    send.apply(this, args);
  };

  /**
   * A heading stands for what it is the only one of: a column takes cards below its name. A board whose
   * first column is alone in it takes none beside that.
   */
  const columnOf = (target: Element, dragged: Element): Element => {
    const heading = target.closest('h1, h2, h3, h4, h5, h6');
    if (!heading) return target;
    let column = heading;
    for (let part = parentOf(heading); part && !part.contains(dragged); part = parentOf(part)) {
      if (findAll(heading.localName, part).length > 1) break;
      if (part.childElementCount > 1) column = part;
    }
    return column;
  };

  const spotIn = (element: Element, [x, y]: Percent) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: left + (width * x) / 100, y: top + (height * y) / 100 };
  };
  const pixelOf = (image: HTMLCanvasElement | ImageBitmap, x: number, y: number): number[] => {
    const pen = new OffscreenCanvas(1, 1).getContext('2d');
    pen?.drawImage(image, x, y, 1, 1, 0, 0, 1, 1);
    const [red, green, blue, alpha = 0] = pen?.getImageData(0, 0, 1, 1).data ?? [];
    return mix([`rgb(${red} ${green} ${blue} / ${alpha / 255})`]);
  };
  const colourAt = (element: Element, place: Percent): number[] => {
    if (element instanceof HTMLCanvasElement) {
      const [x = 0, y = 0] = [element.width * place[0], element.height * place[1]].map((part) =>
        Math.floor(part / 100),
      );
      return pixelOf(element, x, y);
    }
    const { x, y } = spotIn(element, place);
    return mix(backgroundsOf(elementAt(x, y) ?? element));
  };
  const shownText = () => normalize([read(), ...dialogs].join(' '));
  /** Where no text has it, images and icon buttons count by their names. */
  const countIn = (text: string, pattern: RegExp, without: Element[] = []): number => {
    const named = findAll('[aria-label], [alt]').filter(
      (element) => isShown(element) && !without.some((one) => one.contains(element)),
    );
    const names = named.map((one) => normalize(one.ariaLabel ?? one.getAttribute('alt') ?? ''));
    return text.match(pattern)?.length ?? names.filter((name) => name.match(pattern)).length;
  };

  return {
    shownText,
    /** Their content belongs to other documents, which no step looks into. */
    hasFrames: () => findAll('iframe').some(isShown),
    now: clock.now,
    beginTask: clock.beginTask,
    endStep: clock.endStep,
    pass: clock.pass,
    goOn: clock.goOn,
    /** Browsers tell a page when its user turns to it again. */
    comeBack(): void {
      document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
      dispatchEvent(new Event('focus'));
    },

    async wait(ms: number): Promise<void> {
      await clock.untilRendered();
      await clock.moveTo(clock.now() + ms);
    },

    async begin(pauseMs: number): Promise<void> {
      await clock.beginStep(pauseMs);
      undoNotes.beginAction();
      dialogs = [];
    },
    answer: (value: string | boolean) => void answers.push(value),

    /** Whether the page still waits for something. Animations are cut short. */
    async settle(): Promise<boolean> {
      for (const animation of document.getAnimations()) {
        const { endTime } = animation.effect?.getComputedTiming() ?? {};
        if (Number.isFinite(Number(endTime))) animation.finish();
      }
      await clock.settle();
      return openRequests > 0;
    },

    /** Nobody sees whether they are at work. */
    hasWorkers: () => hasWorkers,

    /** As a click elsewhere would. False if no field has the focus. */
    leaveField(): boolean {
      let field = document.activeElement;
      while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
      if (!field?.matches('input, textarea, select, [contenteditable]')) return false;
      (field as HTMLElement).blur();
      return true;
    },

    list,
    usedLabels: () => [...used],
    aim: (id: number) => aim(find('button', id)),
    reach(kind: ControlKind, label: Label, near?: string) {
      return reach(find(kind, label, near), label);
    },
    /** Nothing if a list holds the option, which `set` then chooses. */
    reachOption([label, option, near]: StepArgs<'choose'>) {
      const list = find('list', label, near);
      if (list.matches('select, input')) return undefined;
      return reach(find('toggle', option, undefined, list), option);
    },
    /** From where to where. Both have to be on the screen at once. */
    reachBoth([what, to]: StepArgs<'drag'>) {
      const dragged = find('dragged', what);
      const target = columnOf(find('part', to), dragged);
      reach(target, to);
      return [reach(dragged, what, 'nearest'), reach(target, to, 'none')] as const;
    },
    isOn: (label: string, near?: string) => isOn(find('toggle', label, near)),

    /** The points that a mouse reports on a line through these places. */
    trace(target: string, places: Percent[]) {
      const element = find('surface', target);
      element.scrollIntoView({ block: 'center', behavior: 'instant' });
      const corners = places.map((place) => spotIn(element, place));
      return corners.flatMap((corner, index) => {
        const last = corners[index - 1];
        if (!last) return [corner];
        const [width, height] = [corner.x - last.x, corner.y - last.y];
        const count = Math.ceil(Math.hypot(width, height) / PIXELS_PER_MOVE);
        return Array.from({ length: count }, (_, at) => ({
          x: last.x + (width * (at + 1)) / count,
          y: last.y + (height * (at + 1)) / count,
        }));
      });
    },

    /** Selects what the field holds. False if it takes a value as a whole, as lists and dates do. */
    beginTyping(label: Label, near?: string): boolean {
      const field = find('field', label, near) as HTMLInputElement;
      if (field.readOnly) throw new Error(`"${label}" to be editable`);
      field.focus();
      if (field.isContentEditable) getSelection()?.selectAllChildren(field);
      else if (!/^(?:text|textarea|search|url|tel|email|password|number)$/.test(field.type))
        return false;
      else field.select();
      return true;
    },

    set(kind: 'field' | 'list', label: Label, wanted: string, near?: string): void {
      const field = find(kind, label, near) as HTMLSelectElement;
      const text = normalize(withDates(wanted));
      const options = [...(field.options ?? [])];
      const option = options.find((one) => normalize(one.text) === text || one.value === text);
      const value = option?.value ?? text;
      // Frameworks shadow `value` on the element, and ignore changes that are made through it.
      if (options.length === 0 || option)
        Reflect.set(Object.getPrototypeOf(field), 'value', value, field);
      // Colours are kept in small letters.
      if (field.value.toLowerCase() !== value.toLowerCase()) {
        const choices = options.map((one) => one.text).join(' | ');
        throw new Error(`"${label}" to take "${text}"${choices && `; it offers: ${choices}`}`);
      }
      for (const type of ['input', 'change'])
        field.dispatchEvent(new Event(type, { bubbles: true }));
    },

    scrollToEnd(): void {
      for (const one of [document.documentElement, ...findAll('*', document.body)])
        if (one.scrollHeight > one.clientHeight + 4) one.scrollTop = one.scrollHeight;
    },

    sees([text]: StepArgs<'sees'>): void {
      const pattern = toPattern(text);
      if (countIn(shownText(), pattern) > 0) return;
      // Its author would look for it in vain in what the page shows, and find it in the code.
      const isThere = countIn(read(document.body, false), pattern) > 0;
      const isHeld = findAll('input, textarea, select').some((one) => {
        const { selectedOptions, value } = one as HTMLSelectElement;
        const held = selectedOptions?.[0]?.text ?? value;
        return isShown(one) && normalize(held).search(pattern) >= 0;
      });
      // Names no "value": a button that does nothing leaves what was typed in its field as well.
      let lack = isHeld ? ' outside of a field' : '';
      if (isThere) lack = ' in a colour that stands out from its background';
      throw new Error(`to see "${withDates(text)}"${lack}`);
    },
    lacks([text]: StepArgs<'lacks'>): void {
      // In "planned" there is no "Ann".
      const notes = undoNotes.list();
      if (countIn(read(document.body, true, notes), toPattern(text, true), notes) > 0)
        throw new Error(`"${withDates(text)}" to be gone`);
    },
    count([text, wanted]: StepArgs<'count'>): void {
      const count = countIn(read(), toPattern(text));
      if (count !== wanted) throw new Error(`"${text}" ${wanted} times, not ${count} times`);
    },
    value([label, wanted, near]: StepArgs<'value'>): void {
      // Models write whether a toggle is on as a text, too, which a field can also hold.
      const isState = wanted === 'true' || wanted === 'false';
      const element =
        typeof wanted === 'boolean'
          ? find('toggle', label, near)
          : find(isState ? 'state' : 'value', label, near);
      if (typeof wanted === 'boolean' || isToggle(element)) {
        if (String(isOn(element)) === String(wanted)) return;
        throw new Error(`"${label}" to be ${String(wanted) === 'true' ? 'on' : 'off'}`);
      }
      const { selectedOptions } = element as HTMLSelectElement;
      // An editable text has no value.
      const value = (element as HTMLSelectElement).value ?? (element as HTMLElement).innerText;
      const held = [value, selectedOptions?.[0]?.text ?? value].map(normalize);
      const text = normalize(withDates(wanted));
      if (held.includes(text)) return;
      const isPattern = /…|^\/.+\/[gimsu]*$/.test(wanted);
      if (isPattern && held.some((one) => one.search(toPattern(wanted)) >= 0)) return;
      throw new Error(`"${label}" to hold "${text}", not "${held[0]}"`);
    },
    /** Scrolls there, so that a screenshot has it. */
    show([target, place]: StepArgs<'colour'>) {
      const element = find('surface', target);
      element.scrollIntoView({ block: 'nearest', behavior: 'instant' });
      return spotIn(element, place);
    },
    /**
     * `screenshot` holds the one pixel in Base64. Text can cover a background there, and no style tells
     * the colour of images, shapes and gradients, so either may be the wanted one.
     */
    async colour([target, place, wanted]: StepArgs<'colour'>, screenshot: string): Promise<void> {
      const found = [colourAt(find('surface', target), place)];
      if (screenshot) {
        const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(screenshot)]));
        found.unshift(pixelOf(image, 0, 0));
      }
      const isNear = found.some((colour) =>
        mix([wanted]).every(
          (value, index) => Math.abs(value - (colour[index] ?? 0)) < MAX_COLOUR_DIFFERENCE,
        ),
      );
      if (isNear) return;
      throw new Error(`"${target}" to be ${wanted} at ${place}, not rgb(${found[0]?.slice(0, 3)})`);
    },
    /** `others` are those that the main process has seen. */
    async effect([text]: StepArgs<'effect'>, others: string[]): Promise<void> {
      const copied = await navigator.clipboard?.readText();
      const all = [...effects, ...others, ...(copied ? [`copied ${copied}`] : [])].map(normalize);
      // In a file, commas stand between numbers.
      const marksIn = (one: string) => (one.startsWith('saved') ? '.' : '.,');
      if (all.some((one) => toPattern(text, false, marksIn(one)).test(one))) return;
      const seen = all.map((one) => one.slice(0, 300)).join(' | ') || 'nothing';
      throw new Error(`the effect "${text}"; there was: ${seen}`);
    },
  };
}
