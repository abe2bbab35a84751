import assert from 'node:assert/strict';
import { test } from 'node:test';
import { environmentFromArgv, productNameFromArgv } from './brand.ts';
import {
  clientMetadataDocumentUrl,
  resolveEnvironment,
  resolveUpdateEndpoints,
  resolveZavroEnvironment,
  userDataDirectoryName,
} from './environment.ts';

test('chooses the environment of the run, and rejects an unknown one', () => {
  const unpackaged = (variable?: string) =>
    resolveZavroEnvironment({
      packaged: false,
      variable,
      metadata: { zavroEnvironment: 'staging' },
    });
  const installed = (metadata: unknown) =>
    resolveZavroEnvironment({ packaged: true, variable: 'production', metadata });
  assert.equal(unpackaged(), 'development');
  assert.equal(unpackaged(''), 'development');
  assert.equal(unpackaged('production'), 'production');
  assert.throws(() => unpackaged('prod'), {
    message:
      'ZAVRO_ENV is "prod", which is not an environment. Use one of: development, staging, production.',
  });
  assert.equal(installed(undefined), 'staging');
  assert.equal(installed({ ravkDesktopChannel: 'development' }), 'development');
  assert.equal(installed({ zavroEnvironment: 'production' }), 'production');
  assert.throws(() => installed({ zavroEnvironment: null }), /zavroEnvironment is null, which/);
});

test('keeps the data of a run from source apart from an installed build', () => {
  assert.equal(userDataDirectoryName(false, 'production', 'zavro-desk'), 'zavro-desk-local');
  assert.equal(userDataDirectoryName(true, 'production', 'zavro-desk'), 'zavro-desk');
  assert.equal(userDataDirectoryName(false, 'development', 'zavro-desk-dev'), 'zavro-desk-dev');
});

test('joins the addresses of a deployment without double slashes', () => {
  const environment = resolveEnvironment('staging', {
    authOrigin: 'https://auth.test//',
    appOrigin: 'https://app.test',
    gatewayUrl: null,
    updateOrigin: '',
    clientId: 'c',
  });
  assert.equal(environment.auth.authOrigin, 'https://auth.test');
  assert.equal(environment.updateOrigin, null);
  assert.equal(environment.clientMetadataUrl, null);
  assert.equal(
    resolveUpdateEndpoints('https://d.test').versionFeedUrl('1.2.3'),
    'https://d.test/v1.2.3/',
  );
  assert.equal(
    clientMetadataDocumentUrl('https://d.test/x'),
    'https://d.test/oauth/client-metadata.json',
  );
  assert.equal(clientMetadataDocumentUrl('http://d.test'), null);
});

test('reads only the first environment argument of a page', () => {
  const argv = [7, '--zavro-environment=qa', '--zavro-environment=staging'];
  assert.equal(environmentFromArgv(argv), undefined);
  assert.equal(productNameFromArgv(argv), 'Orvane AI');
  assert.equal(productNameFromArgv(argv.slice(2)), 'Orvane AI Staging');
});
