import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { freePort, serveForTest } from '../common/listen.ts';
import { createHarnessControl, readLaunches } from './control.ts';
import type { ReplyPart } from './page/protocol.ts';

const ROOT = join(import.meta.dirname, '../..');

test('starts like the real harness, requires the token, and exits with the app', async (t) => {
  const harness = await startHarness(t);
  const { origin, launch } = harness;
  assert.equal((await fetch(origin)).status, 401);
  assert.equal((await fetch(`${origin}/?token=wrong`)).status, 401);
  assert.equal((await fetch(`${origin}/api/start`, { method: 'POST' })).status, 401);

  const entrance = await fetch(`${origin}/?token=${launch.token}&ravk-desktop-platform=win32`, {
    redirect: 'manual',
  });
  assert.match(entrance.headers.getSetCookie()[0] ?? '', /^ravk-auth-s=[\w-]+; Path=\/; HttpOnly/);
  assert.equal(entrance.headers.get('location'), '/?ravk-desktop-platform=win32');
  assert.match(await (await harness.request('/')).text(), /<div id="root">/);
  assert.match(await (await harness.request('/main.js')).text(), /openWorkspace\(start\)/);

  harness.process.stdin?.end();
  await harness.ended;
});

test('streams a reply, and keeps the conversation in the home', async (t) => {
  let goOn = () => {};
  const broker = await startBroker(t, async (request, response) => {
    if (request.headers.authorization !== 'Bearer from the file') response.destroy();
    response.write('data: {"choices":[{"delta":{"content":"Good "}}]}\n\n');
    await new Promise<void>((resolve) => {
      goOn = resolve;
    });
    response.end('data: {"choices":[{"delta":{"content":"morning"}}]}\n\ndata: [DONE]\n\n');
  });
  const harness = await startHarness(t, {
    environment: broker,
    home: { '.credentials.yaml': 'refs:\n  RAVK_GATEWAY_BROKER_TOKEN: "from the file"\n' },
  });

  const response = await harness.request('/api/session/ask', { model: 'm', text: 'Hello\nyou' });
  const parts: ReplyPart[] = [];
  for await (const lines of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    parts.push(
      ...lines
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line)),
    );
    if (parts.length === 2) goOn();
  }
  const [first, ...rest] = parts;
  assert.ok(first?.kind === 'session');
  assert.equal(first.session.title, 'Hello');
  assert.deepEqual(rest, [
    { kind: 'text', text: 'Good ' },
    { kind: 'text', text: 'morning' },
  ]);

  const start = await harness.request('/api/start', {});
  assert.deepEqual(Object(await start.json()).sessions, [first.session]);
  const kept = await harness.request('/api/session/read', first.session);
  assert.deepEqual(Object(await kept.json()).messages, [
    { role: 'user', content: 'Hello\nyou' },
    { role: 'assistant', content: 'Good morning' },
  ]);
});

test('reports why a reply was cut off, if the reason is known', async (t) => {
  const cases: readonly (readonly [RequestListener, readonly ReplyPart[]])[] = [
    [
      (_, response) =>
        response.writeHead(502, { 'x-zavro-error-code': 'upstream_error' }).end('Please wait.'),
      [{ kind: 'failure', message: 'Please wait.' }],
    ],
    [
      (_, response) => response.end('data: {"choices":[{"delta":{"content":"Half"}}]}\n\n'),
      [
        { kind: 'text', text: 'Half' },
        { kind: 'failure', message: '' },
      ],
    ],
    [(_, response) => response.destroy(), [{ kind: 'failure', message: '' }]],
  ];
  for (const [listener, expected] of cases) {
    const harness = await startHarness(t, { environment: await startBroker(t, listener) });
    const response = await harness.request('/api/session/ask', { model: 'm', text: 'Hello' });
    const lines = (await response.text()).trim().split('\n');
    assert.deepEqual(
      lines.slice(1).map((line) => JSON.parse(line)),
      expected,
    );
  }
});

test('edits the cloud file that a question names, and recognizes its own files', async (t) => {
  const asked: unknown[] = [];
  const responses = [
    { kind: 'ok', scope: 's', files: [{ id: 'f', path: 'Plans/notes.txt', sha256: 'd' }] },
    { kind: 'edit-not-found' },
  ];
  const { origin } = await serveForTest(t, async (request, response) => {
    asked.push(await json(request));
    response.end(JSON.stringify(responses[asked.length - 1]));
  });
  let told = '';
  const broker = await startBroker(t, async (request, response) => {
    told = Object(await json(request)).messages.at(-1).content;
    response.end('data: [DONE]\n\n');
  });
  const files = { RAVK_MY_FILES_PORT: new URL(origin).port, RAVK_MY_FILES_TOKEN: 'files' };
  const harness = await startHarness(t, { environment: { ...broker, ...files } });
  const text = '把 notes.txt 里的“周一”改成“周二”';
  const response = await harness.request('/api/session/ask', { model: 'm', text });
  assert.match(await response.text(), /→ Plans\/notes\.txt/);
  assert.match(told, /edit-not-found/);
  const edits = [{ oldText: '周一', newText: '周二' }];
  assert.deepEqual(asked, [
    { action: 'find', query: 'notes.txt' },
    { action: 'update', scope: 's', id: 'f', sha256: 'd', edits },
  ]);

  const paths = ['outputs/plan.md', 'attachments/photo.png', 'settings.yaml'].map((path) =>
    join(harness.home, path),
  );
  for (const [route, count] of [
    ['indexed', 2],
    ['trashable', 1],
  ] as const) {
    const known = await harness.request(`/api/desktop-library.${route}`, { paths });
    assert.deepEqual(await known.json(), { paths: paths.slice(0, count) });
  }
});

test('saves the language and the theme without changing other settings in the file', async (t) => {
  const others = '- id: db\n  config: { size: 3 }\n';
  const harness = await startHarness(t, {
    home: { 'cordis.patch.yml': `- id: locale\n  config: { preference: zh }\n${others}` },
  });
  const save = (id: string, preference: string) =>
    harness.request('/api/preferences/save', { id, preference });
  assert.equal((await save('locale', 'fr')).status, 400);
  await save('ui-theme', 'dark');
  await save('locale', 'en');
  assert.equal(
    readFileSync(join(harness.home, 'cordis.patch.yml'), 'utf8'),
    `${others}- id: ui-theme\n  config: { preference: dark }\n- id: locale\n  config: { preference: en }\n`,
  );
  assert.match(await (await harness.request('/')).text(), /<html lang="en" data-theme="dark">/);
});

test('prints, calls the app, disconnects and exits when a test tells it to', async (t) => {
  let hungUp: Promise<unknown> | undefined;
  const broker = await startBroker(t, (_, response) => {
    hungUp = once(response, 'close');
    for (const event of [1, 2]) response.write(`data: ${event}\n\n`);
  });
  const harness = await startHarness(t, { environment: broker });
  const control = createHarnessControl(harness.launch);

  const result = await control.call({
    server: 'GATEWAY_BROKER',
    method: 'POST',
    path: '/v1/messages',
    body: {},
    hangUpAfter: 2,
  });
  assert.equal(result.chunks.map(({ text }) => text).join(''), 'data: 1\n\ndata: 2\n\n');
  await hungUp;

  await control.print('stderr', 'a line');
  await harness.printed('a line\n');
  await control.exit(7);
  assert.deepEqual(await harness.ended, [7, null]);
});

test('fails to start, or ignores SIGTERM, in a scenario', async (t) => {
  const taken = await startHarness(t, { scenario: 'port-taken' });
  await taken.printed('RAVK entry failed: listen EADDRINUSE');
  assert.deepEqual(await taken.ended, [1, null]);

  const stubborn = await startHarness(t, { scenario: 'ignore-sigterm split-output' });
  await stubborn.printed(
    `准备好了\r\nravk web: ${stubborn.origin}/?token=${stubborn.launch.token}\n`,
  );
  stubborn.process.kill('SIGTERM');
  assert.equal((await stubborn.request('/')).status, 200);
});

interface HarnessOptions {
  readonly scenario?: string;
  readonly environment?: Readonly<Record<string, string>>;
  /** The files in its home. */
  readonly home?: Readonly<Record<string, string>>;
}

/** Starts a harness that ends with the test. */
async function startHarness(t: TestContext, options: HarnessOptions = {}) {
  const home = mkdtempSync(join(tmpdir(), 'orvane-harness-'));
  for (const [name, text] of Object.entries(options.home ?? {})) {
    writeFileSync(join(home, name), text);
  }
  const port = String(await freePort());
  const origin = `http://127.0.0.1:${port}`;
  const child = spawn(
    process.execPath,
    [
      '--expose-internals',
      join(ROOT, 'src/harness/node-entry.ts'),
      join(ROOT, 'node_modules/@kestrova-ai/ravk/bin/ravk.js'),
      ...['web', '--patch', 'overlay.yml', '--no-open', '--host', '127.0.0.1', '--port', port],
    ],
    {
      env: {
        ...process.env,
        RAVK_HOME: home,
        STANDIN_SCENARIO: `record ${options.scenario ?? ''}`,
        ...options.environment,
      },
    },
  );
  const ended = once(child, 'exit');
  t.after(async () => {
    child.kill('SIGKILL');
    await ended;
    rmSync(home, { recursive: true });
  });

  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
      child.emit('printed');
    });
  }
  async function printed(text: string): Promise<void> {
    while (!output.includes(text)) await once(child, 'printed', { signal: t.signal });
  }
  await printed('\n');
  const [launch] = readLaunches(home);
  assert.ok(launch);

  /** Sends a request with the page's cookie. */
  async function request(path: string, body?: object): Promise<Response> {
    const entrance = await fetch(`${origin}/?token=${launch?.token}`, { redirect: 'manual' });
    const cookie = entrance.headers.getSetCookie()[0]?.split(';')[0] ?? '';
    const method = body ? 'POST' : 'GET';
    return fetch(origin + path, {
      method,
      headers: { cookie },
      body: JSON.stringify(body) ?? null,
    });
  }
  return { origin, home, launch, process: child, ended, printed, request };
}

/** Starts a relay to the models, and returns the variables by which the harness finds it. */
async function startBroker(t: TestContext, listener: RequestListener) {
  const { origin } = await serveForTest(t, listener);
  return {
    RAVK_GATEWAY_BROKER_PORT: new URL(origin).port,
    RAVK_GATEWAY_BROKER_TOKEN: 'from the environment',
    RAVK_GATEWAY_BROKER_MODELS: '[{"id":"m"}]',
  };
}
