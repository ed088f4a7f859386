import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { recordOf } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { getBundledSkillsDir } from '../../engine-bridge/agent-texts.ts';
import { buildToolGroups } from './tool-groups.ts';
import { attempt, parseJson, textOf } from './values.ts';

export function buildSkillsSummary(skillsDir: string, locale: Locale) {
  const systemSkills = readSystemSkills(locale);
  // The skills folder also holds copies of the system skills.
  const userSkills = readSkills(skillsDir).filter(
    ({ name }) => !systemSkills.some((skill) => skill.name === name),
  );
  return { userSkills, systemSkills, toolGroups: buildToolGroups(locale) };
}

function readSystemSkills(locale: Locale) {
  const category = { en: 'Skill', zh: '技能' }[locale];
  const skills = findSkillFiles(getBundledSkillsDir()).map((file) => ({
    ...parseSkillText(readFileSync(file, 'utf8'), basename(dirname(file)), category),
    source: 'user-bundled',
    enabled: true,
  }));
  return uniqueByName(skills);
}

function readSkills(skillsDir: string) {
  const manifest = parseJson(attempt(() => readFileSync(join(skillsDir, 'manifest.json'), 'utf8')));
  const listed = [recordOf(manifest).skills].flat().map(recordOf);
  const skills = findSkillFiles(skillsDir).flatMap((file) => {
    const text = attempt(() => readFileSync(file, 'utf8'));
    if (text === undefined) return [];
    const folder = dirname(file);
    const skill = parseSkillText(text, basename(folder), basename(dirname(folder)));
    const entry = listed.findLast(({ name }) => name === skill.name);
    const isBundled = file.split(sep).includes('bundled');
    return {
      ...skill,
      source: textOf(entry?.source) ?? (isBundled ? 'user-bundled' : 'user-installed'),
      enabled: entry?.enabled !== false,
      path: relative(skillsDir, file).replaceAll(sep, '/'),
    };
  });
  return uniqueByName(skills);
}

/** Links are not followed. */
function findSkillFiles(folder: string): string[] {
  return (attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory() && !entry.name.startsWith('.')) return findSkillFiles(path);
    return entry.isFile() && entry.name === 'SKILL.md' ? path : [];
  });
}

function parseSkillText(text: string, fallbackName: string, fallbackCategory: string) {
  const [, frontMatter = ''] = /^---\n(.*?)\n---/s.exec(text) ?? [];
  const fields = new Map<string, string>();
  for (const [, key = '', value = ''] of frontMatter.matchAll(/^([\w-]+):[ \t]*(.*)$/gm)) {
    fields.set(key, value.replace(/^["']|["']$/g, '').trim());
  }
  return {
    name: fields.get('name') || fallbackName,
    description: fields.get('description') ?? '',
    category: fields.get('category') || fallbackCategory,
  };
}

/** Sorted by name. Of several skills with one name the last is kept. */
function uniqueByName<Skill extends { name: string }>(skills: Skill[]): Skill[] {
  const byName = new Map(skills.map((skill) => [skill.name, skill]));
  return [...byName.values()].sort((one, other) => one.name.localeCompare(other.name));
}
