import { type Command, commands, commonOptions } from './command-table.ts';

export function renderOverview(): string {
  return `kivoapp builds, installs and debugs KivoStrell apps.

Usage: kivoapp COMMAND [OPTIONS]

Commands:
${columns(Object.entries(commands).map(([name, { summary }]) => [name, summary]))}

Example:
  kivoapp create prepare --app-id app.local.timer --dir timer
  kivoapp deliver --dir timer
  kivoapp logs app.local.timer --follow

Every command takes --help and --json. Exit codes: 0 done, 1 failed, 2 wrong arguments.`;
}

export function renderCommandHelp(name: string, command: Command): string {
  const defaultApp = command.positionals?.includes('[APP_ID]')
    ? '\nWithout APP_ID, it is the app of the workspace in the current folder.\n'
    : '';
  return `${command.summary}.

Usage: ${['kivoapp', name, ...(command.positionals ?? []), '[OPTIONS]'].join(' ')}
${defaultApp}
Options:
${columns(Object.entries({ ...command.options, ...commonOptions }))}

Example:
  kivoapp ${name} ${command.example}`;
}

function columns(rows: [string, string][]): string {
  const width = Math.max(...rows.map(([left]) => left.length));
  return rows.map(([left, right]) => `  ${left.padEnd(width)}  ${right}`).join('\n');
}
