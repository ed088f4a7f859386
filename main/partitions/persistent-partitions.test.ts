import { expect, test } from 'vitest';
import { buildPartitionString, extractPartitionId } from './persistent-partitions.ts';

test('only plain ids name a partition', () => {
  expect(buildPartitionString('a-b.c')).toBe('persist:browser-a-b.c');
  expect(extractPartitionId('persist:browser-a-b.c')).toBe('a-b.c');
  expect(extractPartitionId('persist:other-partition')).toBeNull();
  for (const id of ['ab', 'a'.repeat(65), '../etc', 'a b c', 'a:b']) {
    expect(() => buildPartitionString(id), id).toThrow('invalid partitionId');
    expect(extractPartitionId(`persist:browser-${id}`), id).toBeNull();
  }
});
