import type { DatabaseSync } from 'node:sqlite';
import { recordOf, textsOf } from '../../../contracts/records.ts';
import { readDatabase } from '../read-only-database.ts';
import {
  attempt,
  clip,
  collapseSpaces,
  MAX_ITEMS_PER_SECTION,
  parseJson,
  textOf,
} from './values.ts';

const countJobs = `SELECT COUNT(*) AS total,
  COUNT(*) FILTER (WHERE enabled = 1 AND state = 'scheduled') AS active FROM cron_jobs`;
const listJobs = `SELECT id, name, prompt, skills, schedule_json, schedule_display, repeat_json, enabled,
  state, created_at, next_run_at, last_run_at, last_status, last_error, last_delivery_error, deliver,
  app_id, response_mode, target_app_id
  FROM cron_jobs ORDER BY next_run_at ASC NULLS LAST, created_at DESC LIMIT ?`;

export function buildSchedulesSummary(path: string) {
  const unavailable = { available: false, totalCount: null, activeCount: null, items: [] };
  return attempt(() => readDatabase(path, readJobs)) ?? unavailable;
}

function readJobs(database: DatabaseSync) {
  const counts = database.prepare(countJobs).get();
  return {
    available: true,
    totalCount: Number(counts?.total),
    activeCount: Number(counts?.active),
    items: database.prepare(listJobs).all(MAX_ITEMS_PER_SECTION).map(describeJob),
  };
}

function describeJob(job: Record<string, unknown>) {
  const schedule = recordOf(parseJson(job.schedule_json));
  const repeat = recordOf(parseJson(job.repeat_json));
  return {
    id: textOf(job.id),
    name: textOf(job.name) ?? (shortText(job.prompt, 50) || textOf(job.id)),
    prompt: shortText(job.prompt, 220),
    scheduleKind: textOf(schedule.kind),
    scheduleDisplay: textOf(job.schedule_display) ?? textOf(schedule.display),
    repeatTimes: numberOf(repeat.times),
    repeatCompleted: numberOf(repeat.completed) ?? 0,
    enabled: Number(job.enabled) === 1,
    state: textOf(job.state) ?? 'scheduled',
    createdAt: textOf(job.created_at),
    nextRunAt: textOf(job.next_run_at),
    lastRunAt: textOf(job.last_run_at),
    lastStatus: textOf(job.last_status),
    lastError: shortText(job.last_error || job.last_delivery_error, 180) || null,
    deliver: textOf(job.deliver) ?? 'local',
    appId: textOf(job.app_id),
    responseMode: textOf(job.response_mode) ?? 'markdown',
    targetAppId: textOf(job.target_app_id),
    skills: textsOf(parseJson(job.skills)),
  };
}

const shortText = (value: unknown, length: number) =>
  clip(collapseSpaces(textOf(value) ?? ''), length);

const numberOf = (value: unknown) => (Number.isFinite(value) ? Number(value) : null);
