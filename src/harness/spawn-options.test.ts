import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { serveForTest } from '../../peers/common/listen.ts';
import { buildHarnessSpawnOptions, buildNodeArguments } from './spawn-options.ts';

const model = { id: 'm1', name: 'Model' };

test('starts the harness with its patches on the loopback address', () => {
  const profile = (name: string) => buildNodeArguments('entry', 'ravk', 43130, ['a', 'b'], name);
  const rest = ['--patch', 'a', '--patch', 'b', '--no-open'];
  const address = ['--host', '127.0.0.1', '--port', '43130'];
  const start = ['--expose-internals', 'entry', 'ravk'];
  assert.deepEqual(profile('web'), [...start, 'web', ...rest, ...address]);
  assert.deepEqual(profile('x'), [...start, '--profile', 'x', ...rest, ...address]);
});

test('tells the harness about the servers of this run only', () => {
  const inherited = {
    LANG: 'de',
    PATH: '/usr/bin',
    NODE_COMPILE_CACHE: '/cache',
    FORCE_COLOR: '1',
    RAVK_TELEMETRY_DISABLED: '',
    RAVK_BROWSER_USE_TOKEN: 'stale',
    RAVK_GATEWAY_BROKER_MODELS: 'stale',
    RAVK_DESKTOP_HOST_PORT: 'stale',
  };
  const { env } = buildHarnessSpawnOptions('/launch', '/home', {
    platform: 'linux',
    environment: inherited,
    gatewayBroker: { port: 1, token: 'broker', models: [model] },
    connectorsBridge: { port: 2, token: 'bridge' },
    myFiles: { port: 3, token: 'files' },
    assistantMaterials: { secret: 'proof', userData: '/data' },
  });
  assert.deepEqual(JSON.parse(JSON.stringify(env)), {
    LANG: 'de',
    PATH: '/home/.desktop-bin:/usr/bin',
    NODE_COMPILE_CACHE: '/cache',
    NO_COLOR: '1',
    npm_config_side_effects_cache: 'false',
    PNPM_CONFIG_SIDE_EFFECTS_CACHE: 'false',
    RAVK_HOME: '/home',
    RAVK_AGENTS_HOME: '/home/.agents',
    RAVK_TELEMETRY_DISABLED: '1',
    RAVK_WORKFLOW_SOURCES_REQUIRED: '1',
    RAVK_GATEWAY_BROKER_PORT: '1',
    RAVK_GATEWAY_BROKER_TOKEN: 'broker',
    RAVK_GATEWAY_BROKER_MODELS: '[{"id":"m1","name":"Model"}]',
    RAVK_CONNECTORS_BRIDGE_PORT: '2',
    RAVK_CONNECTORS_BRIDGE_TOKEN: 'bridge',
    RAVK_MY_FILES_PORT: '3',
    RAVK_MY_FILES_TOKEN: 'files',
    RAVK_DESKTOP_MATERIALS_SECRET: 'proof',
    RAVK_DESKTOP_USER_DATA: '/data',
  });
});

test("lets the harness reach the app although the user's profile names a proxy", async (t) => {
  const { origin } = await serveForTest(t, (_, response) => response.end('here'));
  const { env } = buildHarnessSpawnOptions('/launch', '/home', {
    environment: {
      NODE_USE_ENV_PROXY: '1',
      http_proxy: 'http://127.0.0.1:1',
      NO_PROXY: '.example.org',
    },
  });
  const script = `fetch('${origin}').then((response) => response.text()).then(console.log)`;
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], { env });
  assert.equal(stdout, 'here\n');
});

test('shortens the list of models so that the harness can start with it', () => {
  const models = [{ id: 'endless'.repeat(100_000) }, ...Array(5000).fill(model)];
  const { env } = buildHarnessSpawnOptions('/launch', '/home', {
    environment: {},
    gatewayBroker: { port: 1, token: 'broker', models },
  });
  const script = 'process.stdout.write(process.env.RAVK_GATEWAY_BROKER_MODELS)';
  const { stdout, error } = spawnSync(process.execPath, ['-e', script], { env, encoding: 'utf8' });
  assert.equal(error, undefined);
  assert.deepEqual(JSON.parse(stdout)[0], model);
});

test('ignores the case of variable names on Windows', () => {
  const { env } = buildHarnessSpawnOptions('C:\\launch', 'C:\\home', {
    platform: 'win32',
    environment: { path: 'C:\\bin', ravk_feishu_bot_token: 'stale', No_Color: '' },
  });
  assert.equal(env.Path, 'C:\\home\\.desktop-bin;C:\\bin');
  assert.equal(env.NODE_COMPILE_CACHE, 'C:\\home\\cache\\compile-cache');
  for (const name of ['path', 'ravk_feishu_bot_token', 'No_Color']) assert.ok(!(name in env), name);
});

test('finds only the shipped commands without an inherited search path', () => {
  const { env } = buildHarnessSpawnOptions('/launch', '/home', {
    environment: {},
    platform: 'darwin',
  });
  assert.equal(env.PATH, '/home/.desktop-bin');
});
