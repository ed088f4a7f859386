import { isRecord, isText } from '../records.ts';
import type { PackageIssue } from './files.ts';
import { checkHandlerSections } from './handler-sections.ts';
import { JsonFileReport } from './json-file.ts';

/** `handlers.json`: an app's tools and, in format 2, its wake-up, idle and recovery settings. */
interface HandlersFile {
  format_version: 1 | 2;
  tools: HandlerTool[];
  wake?: HandlerWake;
  lifecycle?: HandlerLifecycle;
  outputContract?: { type: string; grantRef?: unknown; scopeRef?: unknown }[];
  recoveryBehavior?: {
    maxRetries?: number;
    timeoutBehavior?: 'fail' | 'checkpoint_resume' | 'drop';
    oomFallback?: 'reduce_model' | 'fail';
  };
  [member: string]: unknown;
}

interface HandlerTool {
  tool_name: string;
  handler?: string;
  description?: unknown;
  input_schema?: unknown;
  version?: unknown;
}

interface HandlerWake {
  events?: unknown[];
  notification_actions?: unknown[];
  accepts_payload?: boolean;
  triggers?: HandlerTrigger[];
}

interface HandlerTrigger {
  type: 'schedule' | 'file_change' | 'notification';
  intervalSec?: number;
  minimumIntervalSec?: number;
  coalescing?: 'system' | 'none';
  bookmarkRef?: string;
  requiredCapabilities?: unknown[];
  vramRequirements?: { minMB?: number };
}

export interface HandlerLifecycle {
  snapshot_ttl_ms?: number;
  suspend_timeout_ms?: number;
  stateSchemaVersion?: number;
  /** The module in the app's folder that migrates its state to the next `stateSchemaVersion`. */
  onUpgrade?: string;
  restore?: 'none' | 'snapshot';
  upgradePolicy?: 'migrate' | 'reset' | 'block';
}

export function parseHandlersJson(text: string, issues: PackageIssue[]): HandlersFile | undefined {
  const report = new JsonFileReport('handlers.json', 'E_BAD_HANDLER', issues);
  const handlers = report.readObject(text);
  if (!handlers) return undefined;
  const { format_version, tools } = handlers;
  const isKnown = format_version === 1 || format_version === 2;
  report.require(isKnown, 'format_version', 'must be 1 or 2');
  if (!Array.isArray(tools)) {
    report.add('must be array', 'tools');
    return undefined;
  }
  for (const [index, tool] of tools.entries()) {
    checkTool(tool, `tools[${index}]`, format_version === 2, report);
  }
  if (format_version === 2) checkHandlerSections(handlers, report);
  return report.isClean ? (handlers as HandlersFile) : undefined;
}

function checkTool(tool: unknown, field: string, isFormat2: boolean, report: JsonFileReport): void {
  // An array passes this check and then fails on the missing name.
  const members = Array.isArray(tool) ? {} : tool;
  if (!isRecord(members)) {
    report.add('must be object', field);
    return;
  }
  const { tool_name, handler } = members;
  report.require(isText(tool_name), `${field}.tool_name`, 'must be non-empty string');
  if (!isFormat2) {
    report.require(isText(handler), `${field}.handler`, 'must be non-empty string');
  } else {
    const isRight = handler === undefined || isText(handler);
    report.require(isRight, `${field}.handler`, 'must be non-empty string when present');
  }
}

export function checkToolNames({ tools }: HandlersFile, issues: PackageIssue[]): void {
  if (new Set(tools.map((tool) => tool.tool_name)).size === tools.length) return;
  issues.push({
    code: 'E_BAD_HANDLER',
    path: 'handlers.json',
    field: 'tools',
    message: 'duplicate tool_name in handlers.tools',
  });
}
