import assert from 'node:assert/strict';
import { test } from 'node:test';
import { referencedPathCandidates } from './reply-paths.ts';

test('finds the paths that a reply mentions', () => {
  const cases: readonly (readonly [reply: string, paths: readonly string[]])[] = [
    [
      'See [a](docs/a.md), `src/b.ts:12:3` and @../secret.txt.',
      ['docs/a.md', 'src/b.ts', '../secret.txt'],
    ],
    ['[[x] [b]( <my plan.md> "A title" )', ['my plan.md']],
    ['[c](<c.md) [d](d.md "open) [e](e.md)', ['<c.md', 'e.md']],
    ['[web](https://x.test/a.md) [mail](mailto:a@b.test)', []],
    ['[w](file:///C:/My%20files/a.md#top) `C:\\b.md`', ['C:/My files/a.md', 'C:\\b.md']],
    ['`word` `a.b` `two\nlines.md`', ['a.b']],
    ['a@b.md （@c.md） @d.md，@e.md', ['c.md', 'd.md']],
    ['`a.md` [again](a.md) [label\nbroken](x.md)', ['a.md']],
    [`\`${'a'.repeat(1100)}/b\``, []],
  ];
  for (const [reply, paths] of cases)
    assert.deepEqual(referencedPathCandidates(reply), paths, reply);
});
