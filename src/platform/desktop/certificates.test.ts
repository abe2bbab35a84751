import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { listen } from '../../../peers/common/listen.ts';
import { folderWith } from '../../../tests/support/folder.ts';

const run = promisify(execFile);

test('trusts certificates from the system’s list', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const folder = folderWith(t);
  const [key, cert] = [join(folder, 'key'), join(folder, 'cert')];
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
  const kind = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
  await run('openssl', ['req', '-x509', ...kind, ...subject, '-keyout', key, '-out', cert]);
  const server = createServer({ key: readFileSync(key), cert: readFileSync(cert) }, (_, response) =>
    response.end('trusted'),
  );
  const port = await listen(server);
  t.after(() => server.close());

  const module = new URL('certificates.ts', import.meta.url);
  const script = `import { get } from 'node:https';
    import { trustSystemCertificates } from '${module}';
    trustSystemCertificates();
    get('https://localhost:${port}/', (response) => response.pipe(process.stdout));`;
  const { stdout } = await run(process.execPath, ['--input-type=module', '--eval', script], {
    env: { ...process.env, SSL_CERT_FILE: cert },
  });
  assert.equal(stdout, 'trusted');
});
