import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contentDispositionFileName, safeAttachmentFileName } from './file-names.ts';

test('turns untrusted names into valid file names', () => {
  const cases = [
    ['report.pdf', 'report.pdf'],
    ['re\u0301sume\u0301.pdf', 'r\u00e9sum\u00e9.pdf'],
    ['../a/b:c?.txt', 'b_c_.txt'],
    ['..\\CON.txt', '_CON.txt'],
    ['nul', '_nul'],
    ['invoice\u202efdp.exe', 'invoice_fdp.exe'],
    ['\u2066a\u2069.txt', '_a_.txt'],
    ['plan. . ', 'plan'],
    ['...', 'attachment'],
    ['', 'attachment'],
    ['.bashrc', '.bashrc'],
    [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(116)}.pdf`],
    [`${'a'.repeat(200)}.${'b'.repeat(24)}`, 'a'.repeat(95)],
  ] as const;
  for (const [name, safe] of cases) assert.equal(safeAttachmentFileName(name), safe);

  const long = safeAttachmentFileName(`${'报'.repeat(110)}.docx`);
  assert.match(long, /^报+\.docx$/);
  if (process.platform === 'linux') assert.ok(Buffer.byteLength(`${long} (999)`) <= 255);
});

test('reads both forms of a file name in a response header', () => {
  const cases = [
    [`attachment; filename="x.pdf"; filename*=UTF-8''%E6%8A%A5%E5%91%8A.pdf`, '报告.pdf'],
    [`attachment; filename*=UTF-8''%E6%8; filename="a \\"b\\".pdf"`, 'a "b".pdf'],
    ['attachment; filename= plain.pdf ; size=1', 'plain.pdf'],
    ['inline', undefined],
    [null, undefined],
  ] as const;
  for (const [header, name] of cases) assert.equal(contentDispositionFileName(header), name);
});
