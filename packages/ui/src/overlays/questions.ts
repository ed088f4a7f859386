// Questions that nobody has asked for, such as a permission that an agent needs. They stand beside what the
// user types, and never have the keyboard before the user enters them: by a click, or by the key for which
// the page calls `enterQuestion`.

interface QuestionWatcher {
  /** Whether a question is on the screen. */
  onChange(hasQuestions: boolean): void;
  /** The user was not in this document. Resolves to whether that was in another page than this one. */
  onEntered(): Promise<boolean>;
  /** The user was in a question that has closed, and nothing of this page gets the focus back. */
  onLeft(isFromOtherPage: boolean): void;
}

/** Asks a frame to focus the field that had the focus last. */
const RETURN_FOCUS = 'kivostrell:return-focus';

/** Those that are on the screen, oldest first. */
let questions: readonly HTMLElement[] = [];
let watcher: QuestionWatcher | undefined;
/** The page has got the keyboard by the click that is being handled, or by no click or key at all. */
let isArriving = false;
/** The frame of this page in which the user was before. */
let lastFrame: HTMLIFrameElement | null = null;

/** Call it once: it lasts as long as the page. */
export function watchQuestions(next: QuestionWatcher): void {
  watcher = next;
  const settle = () =>
    setTimeout(() => {
      isArriving = false;
    });
  addEventListener('focus', () => {
    isArriving = true;
  });
  addEventListener('blur', () => {
    const focused = document.activeElement;
    lastFrame = focused instanceof HTMLIFrameElement ? focused : null;
  });
  addEventListener('pointerdown', settle, true);
  addEventListener('keydown', settle, true);
  next.onChange(questions.length > 0);
}

function publish(next: readonly HTMLElement[]): void {
  const hadQuestions = questions.length > 0;
  questions = next;
  if (hadQuestions !== next.length > 0) watcher?.onChange(next.length > 0);
}

/** Focuses the latest question: its chosen option, or else its first control. False if there is none. */
export function enterQuestion(): boolean {
  const question = questions.findLast((one) => one.checkVisibility({ visibilityProperty: true }));
  // A question that has just appeared is inert: the user is in it, but can't answer yet.
  const find = (controls: string) =>
    question?.querySelector<HTMLElement>(`:is(${controls}):enabled:not([inert] *)`);
  (find('input:checked') ?? find('button, input, textarea, select') ?? question)?.focus();
  return question !== undefined;
}

/** The focus stays where it is, so a screen reader would say nothing of the question, nor of its key. */
function announce(question: HTMLElement): void {
  const { ariaLabelledByElements, ariaDescribedByElements } = question;
  const hint = question.querySelector('[data-question-hint]');
  // The key comes before a description that may be long.
  const parts = [...(ariaLabelledByElements ?? []), hint, ...(ariaDescribedByElements ?? [])];
  // biome-ignore lint/performance/useDomNodeTextContent: it runs the words of two blocks together
  const texts = parts.map((part) => (part instanceof HTMLElement ? part.innerText.trim() : ''));
  document.ariaNotify?.(texts.filter(Boolean).join('\n'));
}

/**
 * A `ref` callback that makes its element a question. The element needs `aria-labelledby`, and in it the
 * text with `data-question-hint`, which names the key that enters it. When it closes, the keyboard goes
 * back to where the user came from.
 */
export function trackQuestion(question: HTMLElement | null): (() => void) | undefined {
  if (!question) return undefined;
  const others = () => questions.filter((one) => one !== question);
  // It can stand in a pane that is hidden.
  let isAnnounced = false;
  const observer = new IntersectionObserver(([entry]) => {
    publish(entry?.isIntersecting ? [...others(), question] : others());
    if (!entry?.isIntersecting || isAnnounced) return;
    isAnnounced = true;
    announce(question);
  });
  observer.observe(question);
  let previous: HTMLElement | null = null;
  let isFromElsewhere = false;
  const noteOrigin = ({ relatedTarget }: FocusEvent) => {
    const from = relatedTarget as HTMLElement | null;
    if (question.contains(from)) return;
    previous = isArriving ? lastFrame : from;
    isFromElsewhere = isArriving && !lastFrame;
    if (!isArriving) return;
    // The frame was told of no further move, such as a click into another page.
    watcher?.onEntered().then((isFromOtherPage) => {
      isFromElsewhere ||= isFromOtherPage;
    });
  };
  question.addEventListener('focusin', noteOrigin);
  return () => {
    observer.disconnect();
    question.removeEventListener('focusin', noteOrigin);
    publish(others());
    if (!question.contains(document.activeElement)) return;
    const canReturn = previous?.checkVisibility({ visibilityProperty: true });
    if (isFromElsewhere || !canReturn) return watcher?.onLeft(isFromElsewhere);
    previous?.focus();
    // The browser has made the frame forget which of its fields the user was in.
    if (previous === lastFrame) lastFrame?.contentWindow?.postMessage(RETURN_FOCUS, '*');
  };
}
