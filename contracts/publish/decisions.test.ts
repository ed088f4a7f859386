import { expect, test } from 'vitest';
import { isReverseDnsAppId } from '../package/app-id.ts';
import { decideInstallAction } from './install-decision.ts';
import { decidePublishAction, type PublishDecisionContext } from './publish-decision.ts';

const installed = { id: 'app.local.notes', lineage: 'lineage-1', version: '1.2.0' };

test('a package of the same family replaces the app according to version order', () => {
  const cases: [version: string, action: string][] = [
    ['1.10.0', 'upgrade'],
    ['1.2.0', 'reinstall'],
    ['1.2', 'reinstall'],
    ['1.2.0-beta.1', 'downgrade'],
    ['1.1.9', 'downgrade'],
    ['latest', 'downgrade'],
  ];
  for (const [version, action] of cases) {
    expect(decideInstallAction({ ...installed, version }, installed).action, version).toBe(action);
  }
  expect(decideInstallAction({ ...installed, version: '1.0.0' }, installed)).toEqual({
    action: 'downgrade',
    needs_user_confirm: true,
    from: '1.2.0',
    to: '1.0.0',
    reason: 'downgrade',
  });
});

test('an unrelated app with the same id gets a unique id, even next to another such app', () => {
  const unrelated = ['lineage-2', 'lineage-3'].map((lineage) =>
    decideInstallAction({ ...installed, version: '9.0.0', lineage }, installed),
  );
  const ids = unrelated.map((decision) =>
    decision.action === 'coexist' ? decision.new_app_id : '',
  );
  const suffix = { en: ' (from lineage-)', zh: '（来源 lineage-）' };
  expect(unrelated[0]).toMatchObject({ action: 'coexist', suffix });
  expect(new Set([...ids, installed.id]).size).toBe(3);
  expect(ids.every(isReverseDnsAppId)).toBe(true);

  const longest = { ...installed, id: `app.${'a'.repeat(64)}` };
  const beside = decideInstallAction({ ...longest, lineage: 'other' }, longest);
  expect(beside.action === 'coexist' && isReverseDnsAppId(beside.new_app_id)).toBe(true);
  expect(decideInstallAction(longest, installed)).toEqual({ action: 'install_new' });
});

test("publishing extends the user's own variant, or starts a new variant or family", () => {
  const family = { family_id: 'f' };
  const variant = { variant_id: 'v', author_id: 'me', current_release_id: 'r' };
  const fork = { family_id: 'f', variant_id: 'origin' };
  const cases: [request: object, context: Partial<PublishDecisionContext>, decision: object][] = [
    [
      { dna_id: null },
      { existing_family: family, existing_variant: variant },
      { kind: 'create_family', proposed_family_id: 'new-f', proposed_variant_id: '' },
    ],
    [
      { forked_from: fork },
      { existing_family: family },
      {
        reason: 'forked_from_other_variant',
        parent_variant_id: 'origin',
        forked_from_release_id: null,
      },
    ],
    [
      {},
      { existing_family: family },
      { reason: 'no_existing_variant_for_dna_variant_id', parent_variant_id: null },
    ],
    [
      { forked_from: fork },
      { existing_family: family, existing_variant: variant },
      { kind: 'create_release', previous_release_id: null, previous_version: null },
    ],
    [
      {},
      { existing_family: family, existing_variant: { ...variant, author_id: 'you' } },
      {
        reason: 'variant_not_owned_by_author',
        parent_variant_id: 'v',
        forked_from_release_id: 'r',
      },
    ],
  ];
  for (const [request, context, decision] of cases) {
    const decided = decidePublishAction(
      {
        dna_id: 'd',
        dna_variant_id: null,
        manifest_app_id: 'a',
        proposed_version: '2.0.0',
        proposed_artifact_sha256: '',
        ...request,
      },
      { current_user_id: 'me', proposeNewIds: () => ({ family_id: 'new-f' }), ...context },
    );
    expect(decided).toMatchObject({ ...decision, version: '2.0.0' });
  }
});
