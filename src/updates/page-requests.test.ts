import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequestSender } from '../common/page-channel.ts';
import type { UpdateStatus } from './page-api.ts';
import { registerUpdateRequests } from './page-requests.ts';

const status: UpdateStatus = { phase: 'idle', currentVersion: '1.3.0', manual: false };
const sender = { address: '', push() {}, createFileUrl: () => '', onGone: () => () => {} };

test('accepts only one version as the argument of a page request', async () => {
  const handlers = new Map<
    string,
    (values: readonly unknown[], sender: RequestSender) => unknown
  >();
  const done: string[] = [];
  registerUpdateRequests({
    requests: { handle: ({ channel }, handler) => void handlers.set(channel, handler) },
    manager: {
      status: () => status,
      lastCheckedAt: 0,
      async checkForUpdates(manual) {
        done.push(`check ${manual}`);
        return status;
      },
      installDownloadedUpdate: async () => void done.push('install'),
      dismissDownloadedUpdate(version) {
        done.push(version);
        return status;
      },
      restoreInterruptedInstall() {},
    },
    fullInstaller: {
      openFullInstallerPage: async () => true,
      showWindowsUpdateRecovery: async () => {},
    },
  });
  const ask = async (request: string, ...values: readonly unknown[]) =>
    handlers.get(`updates:${request}`)?.(values, sender);

  await ask('check');
  await ask('install', 'whatever');
  // The last one is a valid version, although not of the simple form.
  for (const version of ['1.4.0', '1.4.0-rc.1', '1.4.0+build.7']) await ask('dismiss', version);
  assert.deepEqual(done, ['check true', 'install', '1.4.0', '1.4.0-rc.1', '1.4.0+build.7']);

  for (const [request, ...values] of [
    ['check', false],
    ['open-download-page', 'https://elsewhere.test'],
    ['dismiss'],
    ['dismiss', 'latest'],
    ['dismiss', '1.4.0', '1.5.0'],
    ['dismiss', ['1.4.0']],
  ] as const) {
    await assert.rejects(ask(request, ...values), TypeError);
  }
  assert.equal(done.length, 5);
});
