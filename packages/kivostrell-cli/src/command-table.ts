// Every command with its help. The code loads on demand, which keeps the tool's start short.
import type { Arguments, OptionTable } from './arguments.ts';

interface CommandResult {
  /** What `--json` prints. */
  data: unknown;
  /** What is printed otherwise; by default the data, indented. */
  text?: string;
}

/** A command that streams its own output returns nothing. */
export type Run = (args: Arguments) => Promise<CommandResult | undefined>;

export interface Command {
  summary: string;
  /** One in square brackets is optional. */
  positionals?: string[];
  options?: OptionTable;
  example: string;
  load(): Promise<Run>;
}

const idOptions = {
  '--app-id ID': 'the app (default: KIVOSTRELL_TARGET_APP_ID, then that of the workspace)',
  '--dir PATH': 'the workspace (default: the current folder)',
  '--run-id ID': 'the run (default: KIVOSTRELL_AUTHORING_RUN_ID, then that of the workspace)',
};
const workflowOptions = { ...idOptions, '--events': 'print the workflow events, one per line' };
const sourceOption = {
  '--source-ref REF': 'a URL, repository or local path to work from; repeatable',
};
const noOpenOption = { '--no-open': 'do not bring the app to the front' };
const packageOptions = {
  ...noOpenOption,
  '--if-match rev:N': 'refuse unless the installed app has this revision',
};

const prepare = () => import('./commands/prepare.ts');
const install = () => import('./commands/install.ts');
const debug = () => import('./commands/debug.ts');
const guides = () => import('./commands/guides.ts');

export const commands: Readonly<Record<string, Command>> = {
  'create prepare': {
    summary: 'Fill an empty folder with the starting files of a new app',
    options: { ...workflowOptions, ...sourceOption },
    example: '--app-id app.local.timer --dir timer',
    load: async () => (await prepare()).createPrepare,
  },
  'edit prepare': {
    summary: 'Fill a folder with the files of an installed app; a new --run-id fills it afresh',
    options: {
      ...workflowOptions,
      ...sourceOption,
      '--keep-unfinished': "go on with the last run's undelivered changes, if the app is unchanged",
    },
    example: '--app-id app.local.timer --dir timer',
    load: async () => (await prepare()).editPrepare,
  },
  deliver: {
    summary: 'Validate, pack, test and install a prepared folder',
    options: {
      '--op create|update': 'default: create for the first delivery of a new app, then update',
      ...workflowOptions,
      '--dry-run': 'stop before the install',
      ...noOpenOption,
    },
    example: '--dir timer',
    load: async () => (await import('./commands/deliver.ts')).deliver,
  },
  install: {
    summary: 'Install a .kivo package or an app folder',
    positionals: ['PATH'],
    options: packageOptions,
    example: 'timer.kivo',
    load: async () => (await install()).install,
  },
  update: {
    summary: 'Replace an installed app with a .kivo package or an app folder',
    positionals: ['PATH'],
    options: packageOptions,
    example: 'timer.kivo --if-match rev:3',
    load: async () => (await install()).update,
  },
  logs: {
    summary: "Print an app's logs, or follow its errors and console live",
    positionals: ['[APP_ID]'],
    options: {
      '--type TYPE': 'runtime-errors, violations, lifecycle, feedback, rev-log or all (default)',
      '--tail N': 'the newest N entries (default 50, at most 500)',
      '--since TIME': 'only entries from this ISO time on',
      '--follow': 'print live events until Ctrl+C',
    },
    example: 'app.local.timer --follow',
    load: async () => (await import('./commands/logs.ts')).logs,
  },
  inspect: {
    summary: "Show a running app's errors, console and visible text",
    positionals: ['[APP_ID]'],
    options: {
      '--dom': 'add the DOM tree',
      '--body FILE': 'send these inspect options (JSON) and print the debug record',
    },
    example: 'app.local.timer --dom',
    load: async () => (await debug()).inspect,
  },
  check: {
    summary: 'Run debug checks on a running app',
    positionals: ['[APP_ID]'],
    options: { '--body FILE': 'the check options (JSON); required' },
    example: 'app.local.timer --body check.json',
    load: async () => (await debug()).check,
  },
  probe: {
    summary: "Run a script file as a function body in an app's page and print what it returns",
    positionals: ['APP_ID', 'FILE'],
    example: 'app.local.timer count-buttons.js',
    load: async () => (await debug()).probe,
  },
  journeys: {
    summary: "Go through an app as its journeys say, in a copy without the user's data",
    positionals: ['[APP_ID]'],
    options: {
      '--file FILE': "the journeys (default: the app's own journeys.json)",
      '--format': 'print how journeys are written',
    },
    example: 'app.local.timer --file journeys.json',
    load: async () => (await import('./commands/journeys.ts')).journeys,
  },
  'authoring run': {
    summary: 'Have the coding agent write or change the app in a folder',
    options: {
      '--mode create|edit': 'default: that of the workspace, then create',
      '--goal TEXT': 'what to build; each input line {"text": …} adds to it while the agent works',
      '--goal-file FILE': 'the same, from a file',
      '--spec': 'write requirements, design and tasks first',
      '--fix-goal TEXT': 'a failure to repair; no input is read',
      '--fix-goal-file FILE': 'the same, from a file',
      ...idOptions,
      ...sourceOption,
      '--skip-prepare': 'the workspace is prepared already',
      '--skip-dry-run': 'do not test the result with `deliver --dry-run`',
      '--runner orchestrator': 'the only runner',
    },
    example: '--app-id app.local.timer --dir timer --goal "A tea timer"',
    load: async () => (await import('./commands/authoring-run.ts')).authoringRun,
  },
  mcp: {
    summary: 'Serve the authoring tools for one app over MCP, on standard input and output',
    options: { '--app-id ID': 'default: KIVOSTRELL_TARGET_APP_ID' },
    example: '--app-id app.local.timer',
    load: async () => (await import('./commands/mcp.ts')).mcp,
  },
  rules: {
    summary: 'Print the rules, design guide and API reference for apps',
    options: {
      '--calls GROUP': 'only one group of calls, such as devices; an unknown name lists the groups',
    },
    example: '> RULES.md',
    load: async () => (await guides()).rules,
  },
  skill: {
    summary: 'Print the instructions with which an AI coding tool builds apps',
    options: { '--installable': 'as a slash command file' },
    example: '--installable > kivoapp.md',
    load: async () => (await guides()).skill,
  },
  setup: {
    summary: 'Add the /kivoapp command to the AI coding tools on this machine',
    positionals: ['[all|TOOL]'],
    options: { '--list': 'only list the tools that were found' },
    example: 'all',
    load: async () => (await import('./commands/setup.ts')).setup,
  },
  capabilities: {
    summary: 'Describe this tool and the coding agents that it can drive',
    example: '--json',
    load: async () => (await import('./commands/capabilities.ts')).capabilities,
  },
};

export const commonOptions: OptionTable = {
  '--json': 'print the result as one line of JSON: {toolId, ok, data}',
  '--help': 'show this help',
};
