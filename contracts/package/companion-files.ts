import { type PackageFileMap, type PackageIssue, textOfFile } from './files.ts';
import { checkToolNames, parseHandlersJson } from './handlers.ts';
import { parseServerConfigJson } from './server-config.ts';

/** Checks the two files that a v2 package may ship beside its manifest. */
export function findCompanionProblems(app: PackageFileMap): PackageIssue[] {
  const problems: PackageIssue[] = [];
  const text = textOfFile(app, 'handlers.json');
  const handlers = text === undefined ? undefined : parseHandlersJson(text, problems);
  if (handlers) checkToolNames(handlers, problems);
  const serverConfig = textOfFile(app, 'server-config.json');
  if (serverConfig !== undefined) parseServerConfigJson(serverConfig, problems);
  return problems;
}
