import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findLaunchProtocolLink, isDaemonLaunch, isUserInitiatedInstance } from './launch-links.ts';

test('recognizes a link by its scheme', () => {
  const link = 'ORVANEAI-DEV://x/y?z=1';
  const find = (...commandLine: string[]) => findLaunchProtocolLink(commandLine, 'orvaneai-dev');
  assert.equal(find('/bin/node', '/app', '--', link), link);
  assert.equal(find('/bin/node', 'C:\\app', 'orvaneai://x', '://x', 'orvaneai-dev'), undefined);
});

test('shows the window only if a user has started the app again', () => {
  assert.ok(isUserInitiatedInstance([]));
  assert.ok(isUserInitiatedInstance(['/bin/node', '/app.js']));
  assert.ok(isUserInitiatedInstance(['/bin/node', '/app', '--verbose']));
  assert.ok(!isUserInitiatedInstance(['/bin/node', '/app', '/tools/server.MJS']));
  assert.ok(!isUserInitiatedInstance(['/A.app/Contents/Frameworks/Helper', '/app']));
});

test('recognizes a start in the background on macOS', () => {
  const started = (service?: string) => isDaemonLaunch({ XPC_SERVICE_NAME: service }, 'darwin');
  assert.deepEqual([undefined, '', '0', 'application.com.zavro.desk.1'].filter(started), []);
  assert.ok(started('com.example.agent') && started('01'));
  assert.ok(!isDaemonLaunch({ XPC_SERVICE_NAME: 'com.example.agent' }, 'linux'));
});
