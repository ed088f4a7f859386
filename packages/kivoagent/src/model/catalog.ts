// Context length, output limit and price of known models, matched by model id.

interface ModelFacts {
  /** Input and output tokens combined. */
  context: number;
  /** The maximum output tokens of one response. */
  output: number;
  /** US dollars for a million tokens: fresh input, input from the cache, output. */
  price?: [input: number, cached: number, output: number];
  seesImages?: boolean;
}

/** The first matching pattern wins, so specific patterns come first. */
const models: [RegExp, ModelFacts][] = [
  [
    /claude.{0,30}opus-4-[5-9]/,
    { context: 200_000, output: 64_000, price: [5, 0.5, 25], seesImages: true },
  ],
  [
    /claude.{0,30}opus/,
    { context: 200_000, output: 32_000, price: [15, 1.5, 75], seesImages: true },
  ],
  [
    /claude.{0,30}haiku-4/,
    { context: 200_000, output: 64_000, price: [1, 0.1, 5], seesImages: true },
  ],
  [
    /claude.{0,30}haiku/,
    { context: 200_000, output: 8_192, price: [0.8, 0.08, 4], seesImages: true },
  ],
  [/claude-3-5/, { context: 200_000, output: 8_192, price: [3, 0.3, 15], seesImages: true }],
  [/claude/, { context: 200_000, output: 64_000, price: [3, 0.3, 15], seesImages: true }],
  [
    /gpt-5.{0,30}nano/,
    { context: 400_000, output: 128_000, price: [0.05, 0.005, 0.4], seesImages: true },
  ],
  [
    /gpt-5.{0,30}mini/,
    { context: 400_000, output: 128_000, price: [0.25, 0.025, 2], seesImages: true },
  ],
  [/gpt-5/, { context: 400_000, output: 128_000, price: [1.25, 0.125, 10], seesImages: true }],
  [
    /gpt-4\.1.{0,30}nano/,
    { context: 1_047_576, output: 32_768, price: [0.1, 0.025, 0.4], seesImages: true },
  ],
  [
    /gpt-4\.1.{0,30}mini/,
    { context: 1_047_576, output: 32_768, price: [0.4, 0.1, 1.6], seesImages: true },
  ],
  [/gpt-4\.1/, { context: 1_047_576, output: 32_768, price: [2, 0.5, 8], seesImages: true }],
  [
    /gpt-4o-mini/,
    { context: 128_000, output: 16_384, price: [0.15, 0.075, 0.6], seesImages: true },
  ],
  [/gpt-4o/, { context: 128_000, output: 16_384, price: [2.5, 1.25, 10], seesImages: true }],
  [/(^|\/)o[134]\b/, { context: 200_000, output: 100_000, price: [2, 0.5, 8], seesImages: true }],
  [
    /gemini.{0,30}flash/,
    { context: 1_048_576, output: 65_536, price: [0.3, 0.03, 2.5], seesImages: true },
  ],
  [/gemini/, { context: 1_048_576, output: 65_536, price: [1.25, 0.125, 10], seesImages: true }],
  // These reason by default, and reasoning counts against the output limit.
  [
    /deepseek.{0,30}v[4-9]/,
    { context: 1_000_000, output: 65_536, price: [0.28, 0.028, 0.42], seesImages: false },
  ],
  [/deepseek/, { context: 128_000, output: 8_192, price: [0.28, 0.028, 0.42], seesImages: false }],
  [/kimi|moonshot/, { context: 262_144, output: 32_768, price: [0.6, 0.15, 2.5] }],
  [/qwen.{0,30}(vl|omni)/, { context: 262_144, output: 32_768, seesImages: true }],
  [/qwen/, { context: 262_144, output: 32_768 }],
  [/glm-4.{0,30}v/, { context: 65_536, output: 16_384, seesImages: true }],
  [/glm/, { context: 200_000, output: 65_536, seesImages: false }],
  [/minimax/, { context: 200_000, output: 65_536, seesImages: false }],
  [/doubao/, { context: 256_000, output: 32_768, seesImages: true }],
];
/** New models are the rule, so this is what current ones can do. Providers name a lower limit. */
const unknownModel: ModelFacts = { context: 128_000, output: 64_000 };

const factsOf = (model: string): ModelFacts =>
  models.find(([pattern]) => pattern.test(model.toLowerCase()))?.[1] ?? unknownModel;

export const isKnownModel = (model: string) => factsOf(model) !== unknownModel;

/** Some hosts serve models with a reduced context. */
const hostCaps: [RegExp, Partial<ModelFacts>][] = [
  [/\/\/(localhost|127\.0\.0\.1|\[::1\]):11434/, { context: 32_768 }],
];
const capOf = (baseUrl = '') => hostCaps.find(([pattern]) => pattern.test(baseUrl))?.[1] ?? {};

/** Input and output tokens combined. */
export const getContextLength = (model: string, baseUrl?: string): number =>
  Math.min(factsOf(model).context, capOf(baseUrl).context ?? Number.POSITIVE_INFINITY);

/** The output token limit that we request. */
export const getEffectiveMaxTokens = (model: string, baseUrl?: string): number =>
  Math.min(factsOf(model).output, getContextLength(model, baseUrl) / 2);

/** Unknown models are assumed to accept images; the provider reports an error if they do not. */
export const seesImages = (model: string): boolean => factsOf(model).seesImages ?? true;

/** Returns null if the model has no price in the table. */
export function estimateCostUsd(
  model: string,
  tokens: { input: number; cacheRead: number; output: number },
): number | null {
  const { price } = factsOf(model);
  if (!price) return null;
  const [input, cached, output] = price;
  const fresh = Math.max(0, tokens.input - tokens.cacheRead);
  return (fresh * input + tokens.cacheRead * cached + tokens.output * output) / 1_000_000;
}
