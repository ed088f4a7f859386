import { isOneOf, isRecord } from '../records.ts';
import type { JsonFileReport } from './json-file.ts';
import { isPackagePath } from './paths.ts';

type Members = Record<string, unknown>;

/** The sections that only format 2 of `handlers.json` has. */
export function checkHandlerSections(handlers: Members, report: JsonFileReport): void {
  const { wake, lifecycle, outputContract, recoveryBehavior } = handlers;
  if (hasObject(wake, 'wake', report)) checkWake(wake, report);
  if (hasObject(lifecycle, 'lifecycle', report)) checkLifecycle(lifecycle, report);
  if (hasList(outputContract, 'outputContract', report)) {
    for (const [index, output] of outputContract.entries()) {
      checkOutput(output, `outputContract[${index}]`, report);
    }
  }
  if (hasObject(recoveryBehavior, 'recoveryBehavior', report)) {
    const field = 'recoveryBehavior';
    const { maxRetries, timeoutBehavior, oomFallback } = recoveryBehavior;
    checkInteger(maxRetries, `${field}.maxRetries`, 0, report);
    checkChoice(
      timeoutBehavior,
      `${field}.timeoutBehavior`,
      ['fail', 'checkpoint_resume', 'drop'],
      report,
    );
    checkChoice(oomFallback, `${field}.oomFallback`, ['reduce_model', 'fail'], report);
  }
}

function checkWake(wake: Members, report: JsonFileReport): void {
  hasList(wake.events, 'wake.events', report);
  hasList(wake.notification_actions, 'wake.notification_actions', report);
  const { accepts_payload } = wake;
  report.require(
    accepts_payload === undefined || typeof accepts_payload === 'boolean',
    'wake.accepts_payload',
    'must be boolean when present',
  );
  if (!hasList(wake.triggers, 'wake.triggers', report)) return;
  for (const [index, trigger] of wake.triggers.entries()) {
    const field = `wake.triggers[${index}]`;
    if (isRecord(trigger)) checkTrigger(trigger, field, report);
    else report.add('must be object', field);
  }
}

function checkTrigger(trigger: Members, field: string, report: JsonFileReport): void {
  const { type, bookmarkRef, vramRequirements } = trigger;
  report.require(
    isOneOf(['schedule', 'file_change', 'notification'], type),
    `${field}.type`,
    'must be schedule, file_change, or notification',
  );
  checkInteger(trigger.intervalSec, `${field}.intervalSec`, 1, report);
  checkInteger(trigger.minimumIntervalSec, `${field}.minimumIntervalSec`, 1, report);
  checkChoice(trigger.coalescing, `${field}.coalescing`, ['system', 'none'], report);
  report.require(
    bookmarkRef === undefined || typeof bookmarkRef === 'string',
    `${field}.bookmarkRef`,
    'must be string when present',
  );
  hasList(trigger.requiredCapabilities, `${field}.requiredCapabilities`, report);
  if (hasObject(vramRequirements, `${field}.vramRequirements`, report)) {
    checkInteger(vramRequirements.minMB, `${field}.vramRequirements.minMB`, 0, report);
  }
}

function checkLifecycle(lifecycle: Members, report: JsonFileReport): void {
  const { onUpgrade } = lifecycle;
  checkInteger(lifecycle.snapshot_ttl_ms, 'lifecycle.snapshot_ttl_ms', 0, report);
  checkInteger(lifecycle.suspend_timeout_ms, 'lifecycle.suspend_timeout_ms', 0, report);
  checkInteger(lifecycle.stateSchemaVersion, 'lifecycle.stateSchemaVersion', 1, report);
  report.require(
    onUpgrade === undefined || (isPackagePath(onUpgrade) && onUpgrade.endsWith('.js')),
    'lifecycle.onUpgrade',
    'must be relative path of a .js module in the app',
  );
  checkChoice(lifecycle.restore, 'lifecycle.restore', ['none', 'snapshot'], report);
  checkChoice(
    lifecycle.upgradePolicy,
    'lifecycle.upgradePolicy',
    ['migrate', 'reset', 'block'],
    report,
  );
}

function checkOutput(output: unknown, field: string, report: JsonFileReport): void {
  if (!isRecord(output)) {
    report.add('must be object', field);
    return;
  }
  const { type, grantRef, scopeRef } = output;
  if (!report.require(typeof type === 'string', `${field}.type`, 'must be string')) return;
  report.require(
    type !== 'fs.write' || Boolean(grantRef || scopeRef),
    field,
    'fs.write requires grantRef or scopeRef',
  );
}

function hasObject(value: unknown, field: string, report: JsonFileReport): value is Members {
  if (value === undefined) return false;
  return report.require(isRecord(value), field, 'must be object when present');
}

function hasList(value: unknown, field: string, report: JsonFileReport): value is unknown[] {
  if (value === undefined) return false;
  return report.require(Array.isArray(value), field, 'must be array when present');
}

function checkInteger(value: unknown, field: string, lowest: number, report: JsonFileReport): void {
  const isRight = value === undefined || (Number.isInteger(value) && Number(value) >= lowest);
  report.require(isRight, field, `must be integer ≥ ${lowest}`);
}

function checkChoice(value: unknown, field: string, choices: string[], report: JsonFileReport) {
  const isRight = value === undefined || isOneOf(choices, value);
  report.require(isRight, field, `must be ${joinChoices(choices)}`);
}

function joinChoices(choices: string[]): string {
  return choices.length === 2
    ? choices.join(' or ')
    : `${choices.slice(0, -1).join(', ')}, or ${choices.at(-1)}`;
}
