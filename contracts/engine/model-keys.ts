// The environment variables that can hold a model key.

/** The providers' own key variables; the first that is set wins. */
export const PROVIDER_KEY_VARIABLES: Readonly<Record<string, readonly string[]>> = {
  deepseek: ['DEEPSEEK_API_KEY'],
  anthropic: ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN'],
  openai: ['OPENAI_API_KEY'],
  google: ['GEMINI_API_KEY', 'GOOGLE_API_KEY'],
  kimi: ['MOONSHOT_API_KEY', 'KIMI_API_KEY'],
  qwen: ['DASHSCOPE_API_KEY', 'QWEN_API_KEY'],
};

const keyVariables = new Set([
  'KIVOSTRELL_MODEL_API_KEY',
  // Signs the tickets for speech recognition.
  'KIVO_HMAC_SECRET',
  ...Object.values(PROVIDER_KEY_VARIABLES).flat(),
]);

type Environment = Record<string, string | undefined>;

/** For the environment of a child process. Names are case-insensitive on Windows. */
export const withoutModelKeys = (env: Environment): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !keyVariables.has(name.toUpperCase())));
