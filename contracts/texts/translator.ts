// Typed translation for every process and page. Texts are grouped by namespace, looked up as
// 'namespace.key' and may hold `{name}` placeholders.

export const LOCALES = ['en', 'zh'] as const;
export type Locale = (typeof LOCALES)[number];

/** A text in both languages, or one string for a text that is the same in every locale. */
type Text = string | Record<Locale, string>;
type Catalog = Record<string, Record<string, Text>>;

/** Braces around anything but a name, as in a JSON example, are ordinary text. */
type NotAName = '' | `${string}${' ' | '"' | "'" | ':' | ',' | '.' | '-' | '{'}${string}`;
type Placeholders<T> = T extends `${string}{${infer Name}}${infer Rest}`
  ? Exclude<Name, NotAName> | Placeholders<Rest>
  : never;
type ValueNames<T> = Placeholders<T extends Record<Locale, string> ? T[Locale] : T>;

type SamePlaceholders<T> =
  T extends Record<Locale, string>
    ? [ValueNames<T>] extends [Placeholders<T['en']> & Placeholders<T['zh']>]
      ? T
      : 'Both languages must use the same placeholders'
    : T;

/** Declares one feature's texts. */
export function defineTexts<const Texts extends Record<string, Text>>(
  texts: Texts & { [Key in keyof Texts]: SamePlaceholders<Texts[Key]> },
): Texts {
  return texts;
}

type KeyOf<C extends Catalog> = {
  [Namespace in keyof C & string]: `${Namespace}.${keyof C[Namespace] & string}`;
}[keyof C & string];

/** The keys of texts without placeholders. */
export type PlainKeyOf<C extends Catalog> = {
  [Namespace in keyof C & string]: {
    [Key in keyof C[Namespace] & string]: [ValueNames<C[Namespace][Key]>] extends [never]
      ? `${Namespace}.${Key}`
      : never;
  }[keyof C[Namespace] & string];
}[keyof C & string];

type TextAt<C extends Catalog, Key> = Key extends `${infer Namespace}.${infer Name}`
  ? C[Namespace][Name]
  : never;
type ValuesArgument<Names extends string> = [Names] extends [never]
  ? []
  : [values: Record<Names, string | number>];

export type Translator<C extends Catalog> = <Key extends KeyOf<C>>(
  key: Key,
  ...values: ValuesArgument<ValueNames<TextAt<C, Key>>>
) => string;

/** Makes the translate function of a catalog. `getLocale` is asked at every call. */
export function createTranslator<C extends Catalog>(
  catalog: C,
  getLocale: () => Locale,
): Translator<C> {
  const translate = (key: string, values?: Record<string, string | number>): string => {
    const dot = key.indexOf('.');
    const text = catalog[key.slice(0, dot)]?.[key.slice(dot + 1)] ?? key;
    const template = typeof text === 'string' ? text : text[getLocale()];
    if (!values) return template;
    return template.replace(/\{(\w+)\}/g, (placeholder, name) => `${values[name] ?? placeholder}`);
  };
  return translate as Translator<C>;
}
