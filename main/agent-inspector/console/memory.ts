import type { DatabaseSync } from 'node:sqlite';
import { isText } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { readDatabase } from '../read-only-database.ts';
import { MEMORY_CATEGORIES, type MemoryCategory } from './memory-categories.ts';
import { attempt, clip, collapseSpaces, sum } from './values.ts';

type Row = Record<string, unknown>;

const maxSamples = 8;
const textColumns = 'summary statement value evidence reason content title app_id'.split(' ');
const titleColumns = ['title', 'topic_name', 'signal_kind', 'anchor_type', 'target_kind'];
const dateColumns = 'updated_at created_at observed_at valid_from learned_at made_at'.split(' ');
const unreadable = { count: null, unavailable: true };

export function buildMemorySummary(path: string, locale: Locale) {
  const categories = attempt(() =>
    readDatabase(path, (database) => {
      // A file that is no database only fails at the first read.
      database.exec('PRAGMA schema_version');
      return MEMORY_CATEGORIES.map((category) => readMemoryCategory(database, category));
    }),
  );
  return {
    available: !!categories,
    totalCount: categories ? sum(categories.map(({ count }) => count ?? 0)) : null,
    topicCount: categories?.find(({ kind }) => kind === 'topics')?.count ?? null,
    categories: (categories ?? MEMORY_CATEGORIES.map((one) => ({ ...one, ...unreadable }))).map(
      (category) => ({ ...category, label: category.label[locale] }),
    ),
  };
}

function readMemoryCategory(database: DatabaseSync, category: MemoryCategory) {
  const { table, where, previewColumn, orderBy, ...shown } = category;
  const from = `FROM ${table}${where ? ` WHERE ${where}` : ''}`;
  try {
    const count = Number(database.prepare(`SELECT COUNT(*) AS count ${from}`).get()?.count);
    if (shown.sensitive) return { ...shown, count, summary: '', samples: [], redacted: true };
    const rows = database.prepare(`SELECT * ${from} ORDER BY ${orderBy} LIMIT ?`).all(maxSamples);
    const summary = clip(rowText(rows[0] ?? {}, previewColumn), 120);
    return { ...shown, count, summary, samples: rows.map((row) => sample(row, previewColumn)) };
  } catch {
    return { ...shown, ...unreadable, samples: [] };
  }
}

function sample(row: Row, previewColumn: string) {
  return {
    title: clip(titleColumns.map((column) => rowText(row, column)).find(isText) ?? '', 80),
    text: clip(rowText(row, previewColumn), 360),
    date: dateColumns.map((column) => row[column]).find(isText) ?? '',
  };
}

function rowText(row: Row, preferred: string): string {
  const values = [preferred, ...textColumns].map((column) => row[column]);
  return collapseSpaces(String(values.find((one) => one !== null && one !== undefined) ?? ''));
}
