import { expect, test } from 'vitest';
import { applyEditPatch } from './apply.ts';
import { computeRevision, type EditOperation, type KivoEditPatch } from './patch.ts';
import { validateEditPatch } from './validate.ts';

const page =
  '<h1 id="title">Old</h1><img id="pic"><ul><li>a</li></ul><script id="code">go()</script>';

const patch = (...operations: unknown[]): KivoEditPatch => ({
  base_revision: computeRevision(page),
  operations: operations as EditOperation[],
});
const replace = (target: string, content: string, outer = false) => ({
  action: 'replace',
  target,
  content,
  outer,
});

test('each validation error of a patch is reported with its operation', () => {
  const cases: [KivoEditPatch, string[]][] = [
    [patch(replace('#title', "It's $& new"), replace('#code', 'if (a <b) c("<p>")')), []],
    [patch(replace('#title', '<h2 id="title">New</h2>', true)), []],
    [
      patch({ action: 'remove', target: '#title' }, null),
      [
        'invalid_selector Operation 0: unknown action "remove".',
        'invalid_selector Operation 1: unknown action "undefined".',
      ],
    ],
    [
      patch({ action: 'append', target: 'ul li' }),
      [
        'missing_content Operation 0: "append" requires content.',
        'invalid_selector Operation 0: unsupported selector syntax "ul li". Supported: #id, .class, tag, [attr="val"], combined.',
      ],
    ],
    [
      patch(replace('#no', '')),
      ['selector_not_found Operation 0: no element matches selector "#no".'],
    ],
    [
      patch({ action: 'append', target: '#pic', content: 'x' }),
      [
        'void_element_inner Operation 0: cannot perform innerHTML "append" on void element <img>. Use outer: true or delete.',
      ],
    ],
    [
      patch(replace('ul', '<li id="x" onclick="go()">'), replace('ul', '<li id="x"></li>')),
      [
        'dangerous_content Operation 0: content contains potentially dangerous pattern — inline event handler attribute. Client may override for user-directed edits.',
        'tag_imbalance Operation 0: content has unbalanced HTML tags — 1 unclosed tag(s): li.',
        'duplicate_id_created Operation 1: content creates element with id="x" which already exists in HTML or is introduced by an earlier operation.',
      ],
    ],
    [
      patch(replace('ul', 'é'.repeat(102_401))),
      ['content_too_large Operation 0: content is 204802 bytes, max is 204800 (200KB).'],
    ],
    [
      patch(...Array(51).fill({ action: 'delete', target: 'li' })),
      ['too_many_operations Patch has 51 operations, max is 50.'],
    ],
  ];
  for (const [given, expectedErrors] of cases) {
    const { valid, errors } = validateEditPatch(given, page);
    expect(errors.map(({ type, message }) => `${type} ${message}`)).toEqual(expectedErrors);
    expect(valid).toBe(expectedErrors.length === 0);
  }
  const stale = validateEditPatch(patch({ action: 'remove' }), `${page} `);
  expect(stale.errors.map(({ type }) => type)).toEqual(['revision_mismatch']);
});

test('a patch is applied completely or not at all', () => {
  const append = { action: 'append', target: 'ul', content: '<li>b</li>' };
  const prepend = { ...append, action: 'prepend', content: '<li>$&</li>' };
  const remove = { action: 'delete', target: '#title' };
  expect(applyEditPatch(page, patch(append, prepend, remove, replace('#pic', '', true)))).toEqual({
    success: true,
    html: '<ul><li>$&</li><li>a</li><li>b</li></ul><script id="code">go()</script>',
    applied: 4,
    skipped: 0,
    operation_results: [0, 1, 2, 3].map((index) => ({ index, status: 'applied' })),
  });
  expect(applyEditPatch(page, patch(remove, remove, append))).toEqual({
    success: false,
    html: page,
    applied: 1,
    skipped: 1,
    operation_results: [
      { index: 0, status: 'applied' },
      { index: 1, status: 'skipped', message: 'No element matches selector "#title".' },
      {
        index: 2,
        status: 'skipped',
        message: 'Skipped due to earlier operation failure (atomic rollback).',
      },
    ],
  });
  expect(applyEditPatch(page, patch({ ...append, target: 'img' })).operation_results).toEqual([
    { index: 0, status: 'error', message: 'Cannot append to void element <img>.' },
  ]);
});
