// Restrictions on the arguments and environment of the programs that the agent runs.
import { catastropheOf } from '@kivostrell/kivoagent/tools/command-rules/command-policy';

const blockedArguments: Readonly<Record<string, readonly RegExp[]>> = {
  node: [/^--eval$/, /^-e$/, /^--input-type/, /^--require.*malicious/i],
  npm: [/^--registry$/, /^-g$/, /^--global$/],
  npx: [/^--registry$/],
  git: [/^push\b.*--force/s, /^reset\s+--hard/],
};

/** On Windows, Python otherwise reads and prints in the system's code page. */
export const utf8Variables = { PYTHONUTF8: '1' };

/** These variables inject code into a program. */
const dangerousVariables = new Set([
  'node_options',
  'ld_preload',
  'ld_library_path',
  'dyld_insert_libraries',
  'dyld_library_path',
  'dyld_fallback_library_path',
]);

/**
 * The rule that a call violates, if any. A rule matches one argument or all of them joined by
 * spaces.
 */
export function blockedArgumentRule(program: string, args: readonly string[]): RegExp | undefined {
  const texts = [...args, args.join(' ')];
  const rules = Object.hasOwn(blockedArguments, program) ? blockedArguments[program] : undefined;
  return rules?.find((rule) => texts.some((text) => rule.test(text)));
}

/** The reason why a command is denied even in a chat run, if any. */
export function hasChatHardDeny(program: string, args: readonly string[]): string | undefined {
  const reasons = {
    program,
    disk: 'dd to block device',
    root: 'rm -r against filesystem root / home',
  };
  const catastrophe = catastropheOf(program, args);
  return catastrophe && reasons[catastrophe];
}

export function withoutDangerousVariables(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !dangerousVariables.has(name.toLowerCase())),
  );
}
