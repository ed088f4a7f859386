import { CLI_EXIT, CLI_VERSION, type CliEnvelope } from '../../../contracts/authoring/commands.ts';
import { Arguments } from './arguments.ts';
import { toCliError, USAGE_CODE, usageError } from './cli-error.ts';
import { type Command, commands, commonOptions } from './command-table.ts';
import { renderCommandHelp, renderOverview } from './help.ts';
import { paint, printLine, toOneLine } from './terminal.ts';

/** Returns the exit code. */
export async function main(words: string[]): Promise<number> {
  // The reader has gone, as after `| head`.
  process.stdout.on('error', () => process.exit(CLI_EXIT.failed));
  const [name = '', command] =
    Object.entries(commands).find(([known]) =>
      known.split(' ').every((word, index) => word === words[index]),
    ) ?? [];
  try {
    if (command) await runCommand(name, command, words.slice(name.split(' ').length));
    else printLine(answerWithoutCommand(words));
    return CLI_EXIT.done;
  } catch (thrown) {
    return reportFailure(name, thrown, words.includes('--json'));
  }
}

function answerWithoutCommand(words: string[]): string {
  const [first = 'help'] = words;
  if (first === '--version') return CLI_VERSION;
  if (first === 'help' || words.includes('--help') || words.includes('-h')) return renderOverview();
  const meant = Object.keys(commands).find((name) => name.startsWith(`${first} `));
  throw usageError(`unknown command "${first}"${meant ? `; did you mean "${meant}"?` : ''}`);
}

async function runCommand(name: string, command: Command, words: string[]): Promise<void> {
  const args = new Arguments(words, { ...command.options, ...commonOptions });
  if (args.has('--help')) return printLine(renderCommandHelp(name, command));
  const { positionals: expected = [] } = command;
  const [missing, extra] = [expected[args.positionals.length], args.positionals[expected.length]];
  if (missing && !missing.startsWith('[')) throw usageError(`${missing} is missing`);
  if (extra !== undefined) throw usageError(`unexpected argument "${extra}"`);

  const result = await (await command.load())(args);
  if (!result) return;
  if (args.has('--json')) printEnvelope({ toolId: toolIdOf(name), ok: true, data: result.data });
  else printLine(result.text ?? JSON.stringify(result.data, null, 2));
}

function reportFailure(name: string, thrown: unknown, wantsJson: boolean): number {
  const { code, message, data } = toCliError(thrown);
  const isUsage = code === USAGE_CODE;
  const hint = isUsage ? ` (see \`${`kivoapp ${name}`.trim()} --help\`)` : '';
  const label = paint('red', `Error [${code}]:`, process.stderr);
  process.stderr.write(`${label} ${toOneLine(message)}${hint}\n`);
  if (wantsJson)
    printEnvelope({ toolId: toolIdOf(name), ok: false, data, error: { code, message } });
  return isUsage ? CLI_EXIT.wrongArguments : CLI_EXIT.failed;
}

const toolIdOf = (name: string) => name.replace(' ', '.');
const printEnvelope = (envelope: CliEnvelope<unknown>) => printLine(JSON.stringify(envelope));
