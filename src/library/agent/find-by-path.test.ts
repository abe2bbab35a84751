import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MyFileNode } from '../records.ts';
import { findByPath } from './find-by-path.ts';

const node = (id: string, kind: MyFileNode['kind'], name: string, parentId: string | null = null) =>
  ({ id, kind, name, parentId, byteSize: null, sha256: null }) as MyFileNode;

test('finds files by their whole path, one page at a time', () => {
  const nodes = [
    node('papers', 'folder', 'Papers'),
    node('2026', 'folder', '2026', 'papers'),
    node('2', 'file', 'plan.txt', '2026'),
    node('1', 'file', 'plan.txt', '2026'),
    node('lost', 'file', 'lost.txt', 'nowhere'),
    node('cafe', 'file', 'Cafe\u0301.md'),
    node('x', 'folder', 'X', 'y'),
    node('y', 'folder', 'Y', 'x'),
    node('deep', 'file', 'deep.txt', 'x'),
  ];
  const find = (query: string, kind: MyFileNode['kind'] = 'file') =>
    findByPath(nodes, { query, kind, offset: 0 }).found.map(({ id, path }) => `${id} ${path}`);
  assert.deepEqual(find('PAPERS/2'), ['1 Papers/2026/plan.txt', '2 Papers/2026/plan.txt']);
  assert.deepEqual(find('caf\u00e9'), ['cafe Cafe\u0301.md']);
  assert.deepEqual(find('txt'), [
    'lost lost.txt',
    ...['1 Papers/2026/plan.txt', '2 Papers/2026/plan.txt'],
    'deep Y/X/deep.txt',
  ]);
  assert.deepEqual(find('', 'folder'), ['papers Papers', '2026 Papers/2026', 'y X/Y', 'x Y/X']);

  // In reverse order.
  const many = Array.from({ length: 520 }, (_, index) => node(`${999 - index}`, 'file', 'a'));
  const page = (offset: number) => {
    const { found, ...rest } = findByPath(many, { query: '', kind: 'file', offset });
    return [found.at(0)?.id, found.at(-1)?.id, rest];
  };
  assert.deepEqual(page(0), ['480', '579', { truncated: true, nextOffset: 100 }]);
  assert.deepEqual(page(100), ['580', '679', { truncated: true, nextOffset: 200 }]);
  assert.deepEqual(page(500), ['980', '999', { truncated: false, nextOffset: null }]);
  assert.deepEqual(page(650), [undefined, undefined, { truncated: false, nextOffset: null }]);
});
