import type { PackageIssue } from './files.ts';
import { JsonFileReport } from './json-file.ts';

export interface ServerConfig {
  format_version: 1;
  server_name: string;
  server_version: string;
}

export function parseServerConfigJson(
  text: string,
  issues: PackageIssue[],
): ServerConfig | undefined {
  const report = new JsonFileReport('server-config.json', 'E_BAD_MANIFEST', issues);
  const config = report.readObject(text);
  if (!config) return undefined;
  report.require(config.format_version === 1, 'format_version', 'must be 1');
  for (const member of ['server_name', 'server_version']) {
    report.require(typeof config[member] === 'string', member, 'must be string');
  }
  return report.isClean ? (config as unknown as ServerConfig) : undefined;
}
