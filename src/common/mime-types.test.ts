import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mimeTypeOf } from './mime-types.ts';

test('recognizes the type by the extension of the file name', () => {
  const names = ['C:\\tmp.d\\SCAN.PDF', 'a.txt/notes', '.json', 'archive.tar.zip', 'a.unknown'];
  const unknown = 'application/octet-stream';
  const types = ['application/pdf', unknown, unknown, 'application/zip', unknown];
  assert.deepEqual(names.map(mimeTypeOf), types);
});
