/** What shows outside of the pages, so that no test can click it. */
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

/** These lead out of the program: a test only reads that they were asked for. */
const outside: Partial<Surfaces> = {
  'open-external': null,
  'open-path': '',
  'show-in-folder': null,
  notification: null,
};

/** Shows native surfaces, or answers in their place as a test has scripted. */
export class NativeSurfaces {
  /** Everything that was asked for since scripting began. */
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
