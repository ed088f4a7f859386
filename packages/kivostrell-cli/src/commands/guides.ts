import type { Run } from '../command-table.ts';
import { renderInstallableSkill, renderSkill } from '../skill.ts';

const asResult = (markdown: string) => ({ data: { markdown }, text: markdown });

export const rules: Run = async (args) => {
  const { callGroups, renderCallGroup } = await import('../../../../contracts/guides/api-guide.ts');
  const group = args.choice('--calls', callGroups);
  return asResult(
    group ? renderCallGroup(group) : (await import('../guides.ts')).renderAppGuides(),
  );
};

export const skill: Run = async (args) =>
  asResult(args.has('--installable') ? renderInstallableSkill() : renderSkill());
