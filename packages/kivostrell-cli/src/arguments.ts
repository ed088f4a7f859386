import { usageError } from './cli-error.ts';

/** From an option with its placeholder, such as "--tail N", to its description. */
export type OptionTable = Readonly<Record<string, string>>;

export class Arguments {
  readonly positionals: string[] = [];
  readonly #values = new Map<string, string[]>();

  /** Unlike `util.parseArgs`, this takes a value that starts with a dash: a goal may. */
  constructor(words: readonly string[], options: OptionTable) {
    const takesValue = new Map(
      Object.keys(options).map((option) => [option.split(' ')[0], option.includes(' ')]),
    );
    const rest = [...words];
    for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
      if (word === '--') this.positionals.push(...rest.splice(0));
      else if (!word.startsWith('-')) this.positionals.push(word);
      else {
        const [, name = '', attached] = /^([^=]*)(?:=(.*))?$/s.exec(word) ?? [];
        const option = name === '-h' ? '--help' : name;
        if (!takesValue.has(option)) throw usageError(`unknown option ${option}`);
        const isFlag = !takesValue.get(option);
        if (isFlag && attached !== undefined) throw usageError(`${option} takes no value`);
        const value = isFlag ? '' : (attached ?? rest.shift());
        if (value === undefined) throw usageError(`${option} needs a value`);
        this.#values.set(option, [...this.list(option), value]);
      }
    }
  }

  has(option: string): boolean {
    return this.#values.has(option);
  }

  list(option: string): string[] {
    return this.#values.get(option) ?? [];
  }

  text(option: string): string | undefined {
    return this.list(option).at(-1);
  }

  choice<Choice extends string>(option: string, choices: readonly Choice[]): Choice | undefined {
    const value = this.text(option) as Choice | undefined;
    if (value === undefined || choices.includes(value)) return value;
    throw usageError(`${option} is one of ${choices.join(', ')}`);
  }

  wholeNumber(option: string, prefix = ''): number | undefined {
    const value = this.text(option)?.replace(prefix, '');
    if (value === undefined) return undefined;
    if (!/^\d+$/.test(value)) throw usageError(`${option} takes a whole number`);
    return Number(value);
  }
}
