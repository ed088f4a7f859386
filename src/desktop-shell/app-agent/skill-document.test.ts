import { expect, test } from 'vitest';
import { buildPlatformAppSkillMarkdown } from './skill-document.ts';

test("the skill document is the manifest's text, never just the name of its file", () => {
  const documentOf = (skill: string) => {
    const manifest = { id: 'app.local.notes', name: 'Notes', version: '1.0.0', agent: { skill } };
    return buildPlatformAppSkillMarkdown(manifest, 'Notes', 'en');
  };
  expect(documentOf(' # Intel ')).toBe('# Intel');
  expect(documentOf('SKILL.md')).toMatch(/^# Notes Skill\n.*## MCP Tools/s);
});
