// Which programs the agent may run, with which arguments and in which surroundings.

/** Run without a question while the agent works on an app. */
export const ALLOWED_COMMANDS = 'git npm npx node python3 ls cat mkdir cp mv'.split(' ');

const blockedArguments: Readonly<Record<string, readonly RegExp[]>> = {
  node: [/^--eval$/, /^-e$/, /^--input-type/, /^--require.*malicious/i],
  npm: [/^--registry$/, /^-g$/, /^--global$/],
  npx: [/^--registry$/],
  git: [/^push\b.*--force/s, /^reset\s+--hard/],
};

const catastrophicBasenames = new Set(
  (
    'mkfs mkfs.ext2 mkfs.ext3 mkfs.ext4 mkfs.xfs mkfs.btrfs mkfs.vfat mkfs.exfat ' +
    'shutdown reboot halt poweroff init'
  ).split(' '),
);

/** They make a program load code that nobody asked for. */
const dangerousVariables = new Set([
  'node_options',
  'ld_preload',
  'ld_library_path',
  'dyld_insert_libraries',
  'dyld_library_path',
  'dyld_fallback_library_path',
]);

export function commandBasename(command: string): string {
  return command.replace(/^.*[/\\]/s, '').replace(/\.(exe|cmd|bat|com)$/i, '');
}

/** The rule that a call breaks, if any. A rule fits one argument or all of them, joined by blanks. */
export function blockedArgumentRule(basename: string, args: readonly string[]): RegExp | undefined {
  const texts = [...args, args.join(' ')];
  const rules = Object.hasOwn(blockedArguments, basename) ? blockedArguments[basename] : undefined;
  return rules?.find((rule) => texts.some((text) => rule.test(text)));
}

/** Why not even a person at their own terminal gets this. */
export function hasChatHardDeny(basename: string, args: readonly string[]): string | undefined {
  if (catastrophicBasenames.has(basename)) return basename;
  if (basename === 'rm' && args.some(isRecursiveRmFlag) && args.some(isRootishTarget)) {
    return 'rm -r against filesystem root / home';
  }
  const isDisk = (arg: string) => /^of=\/dev\/(sd|nvme|disk|hd|mmcblk|loop)/i.test(arg);
  return basename === 'dd' && args.some(isDisk) ? 'dd to block device' : undefined;
}

const isRecursiveRmFlag = (arg: string) => arg === '--recursive' || /^-(?!-).*r/i.test(arg);

const isRootishTarget = (arg: string) =>
  /^(\/+|\/\*+|~\/?|[A-Za-z]:[\\/]?\*?|\\\\[^\\]+\\[^\\]+\\?\*?)$/.test(arg);

export function withoutDangerousVariables(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !dangerousVariables.has(name.toLowerCase())),
  );
}
