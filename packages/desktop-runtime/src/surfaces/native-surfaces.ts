/** Native UI that tests cannot click, each with the type of its answer. */
export interface Surfaces {
  'open-dialog': string[];
  'save-dialog': string | null;
  'message-box': { button: number; isChecked?: boolean };
  'open-external': null;
  'open-path': string;
  'show-in-folder': null;
  notification: 'click' | null;
}

export type SurfaceName = keyof Surfaces;

export interface Asked {
  surface: SurfaceName;
  options: unknown;
}

/** These open other programs; in tests they are only recorded. */
const outside: Partial<Surfaces> = {
  'open-external': null,
  'open-path': '',
  'show-in-folder': null,
  notification: null,
};

/** Shows native UI, or returns the answers that a test has scripted. */
export class NativeSurfaces {
  /** Every request since scripting began. */
  readonly asked: Asked[] = [];
  #isScripted: boolean;
  #answers = new Map<SurfaceName, unknown[]>();

  constructor(isScripted: boolean) {
    this.#isScripted = isScripted;
  }

  /** Answers the next request for this surface. */
  script<S extends SurfaceName>(surface: S, answer: Surfaces[S]): void {
    const answers = this.#answers.get(surface) ?? [];
    answers.push(answer);
    this.#answers.set(surface, answers);
  }

  async show<S extends SurfaceName>(
    surface: S,
    options: unknown,
    show: () => Surfaces[S] | Promise<Surfaces[S]>,
  ): Promise<Surfaces[S]> {
    if (!this.#isScripted) return show();
    this.asked.push({ surface, options });
    const answers = this.#answers.get(surface);
    if (answers?.length) return answers.shift() as Surfaces[S];
    return surface in outside ? (outside[surface] as Surfaces[S]) : show();
  }
}
