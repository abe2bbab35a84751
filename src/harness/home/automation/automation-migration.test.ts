import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  type AutomationMigrationOptions,
  migrateAutomationStorage,
} from './automation-migration.ts';

/** Creates a home with these stores. A text is written as it is, to test invalid JSON. */
function homeWith(t: TestContext, stores: Readonly<Record<string, unknown>>) {
  const ravkHome = mkdtempSync(join(tmpdir(), 'orvane-automations-'));
  t.after(() => rmSync(ravkHome, { recursive: true }));
  const pathOf = (name: string) => join(ravkHome, 'storages', `${name}.json`);
  mkdirSync(join(ravkHome, 'storages'));
  for (const [name, store] of Object.entries(stores)) {
    writeFileSync(pathOf(name), typeof store === 'string' ? store : JSON.stringify(store));
  }
  const lines: string[] = [];
  return {
    lines,
    read: (name: string) =>
      existsSync(pathOf(name)) ? JSON.parse(readFileSync(pathOf(name), 'utf8')) : undefined,
    migrate: (options: Partial<AutomationMigrationOptions> = {}) =>
      migrateAutomationStorage({ ravkHome, note: (line) => void lines.push(line), ...options }),
  };
}

const schedule = (tasks: object, version = 1) => ({
  unit: { name: 'schedule', version },
  tables: { tasks },
});
const desktop = (configs: object, runs = {}, version = 1) => ({
  unit: { name: 'desktop_automation', version },
  tables: { configs, runs },
});
const workspace = (workspaces: object) => ({
  unit: { name: 'workspace', version: 1 },
  tables: { workspaces },
});
/** In JSON this is an ordinary member, not the prototype. */
const HOSTILE_ID = '__proto__';

test("moves the app's fields to its own store, once", async (t) => {
  const latest = {
    messageId: 'm2',
    deliveredAt: '2026-01-02T00:00:00.000Z',
    failure: { at: '2026-01-04T00:00:00.000Z', code: 'x' },
    pushDelivery: { at: '2026-01-03T00:00:00.000Z' },
  };
  const home = homeWith(t, {
    schedule: {
      ...schedule(
        JSON.parse(`{
          "${HOSTILE_ID}": { "status": "on", "editToken": "saved" },
          "plain": { "sessionId": "session-1", "lastDelivery": { "messageId": "m1" } },
          "daily": ${JSON.stringify({
            sessionId: 'automation-7',
            lastDelivery: latest,
            deliveryHistory: { limit: 9, records: [{ messageId: 'm1', failure: {} }, latest] },
          })}
        }`),
      ),
      kept: true,
    },
    desktop_automation: {
      ...desktop(
        JSON.parse(`{
          "${HOSTILE_ID}": { "title": "new", "pendingEdit": { "token": "saved", "previous": {} } },
          "daily": { "workspaceId": "elsewhere", "pendingEdit": {
            "token": "never saved", "previous": { "workspaceId": "mine", "title": "old" }
          } }
        }`),
        { 'daily/m1': { scheduleId: 'daily', messageId: 'm1', at: 'then', failure: 'mine' } },
      ),
      global: { a: 1 },
    },
    workspace: workspace({ mine: { path: '/work/mine' }, elsewhere: { path: '/work/other' } }),
  });
  const counts = { tasks: 2, runs: 1, journals: 2, retargeted: 1 };
  // At first, the second store cannot be written. The next launch continues from there.
  const half = await home.migrate({
    writeFileAtomically: async (path, text) => {
      if (path.endsWith('schedule.json')) throw Object.assign(new Error(), { code: 'EACCES' });
      writeFileSync(path, text);
    },
  });
  assert.deepEqual(half, {
    outcome: 'failed',
    stage: 'write-schedule',
    detail: 'schedule: EACCES',
  });
  const moved = home.read('desktop_automation');
  assert.equal(home.read('schedule').unit.version, 1);
  assert.deepEqual(await home.migrate(), { outcome: 'migrated', ...counts, runs: 0, journals: 0 });
  assert.deepEqual(home.read('desktop_automation'), moved);

  assert.deepEqual(moved, {
    unit: { name: 'desktop_automation', version: 2 },
    global: { a: 1 },
    tables: {
      configs: JSON.parse(
        `{ "${HOSTILE_ID}": { "title": "new" }, "daily": { "workspaceId": "mine", "title": "old" } }`,
      ),
      runs: {
        'daily/m1': { scheduleId: 'daily', messageId: 'm1', at: 'then', failure: 'mine' },
        'daily/m2': {
          scheduleId: 'daily',
          messageId: 'm2',
          at: '2026-01-04T00:00:00.000Z',
          failure: latest.failure,
          pushDelivery: latest.pushDelivery,
        },
      },
    },
  });
  const run = { messageId: 'm2', deliveredAt: latest.deliveredAt, targetSessionId: 'automation-7' };
  assert.deepEqual(home.read('schedule'), {
    unit: { name: 'schedule', version: 2 },
    tables: {
      tasks: JSON.parse(`{
        "${HOSTILE_ID}": { "status": "on" },
        "plain": { "sessionId": "session-1", "lastDelivery": { "messageId": "m1" } },
        "daily": ${JSON.stringify({
          lastDelivery: run,
          deliveryHistory: {
            limit: 9,
            records: [{ messageId: 'm1', targetSessionId: 'automation-7' }, run],
          },
          target: { kind: 'new', create: { cwd: '/work/mine' } },
        })}
      }`),
    },
    kept: true,
  });
  assert.deepEqual(await home.migrate(), { outcome: 'nothing-to-do' });
});

test('moves a task without a known folder, and logs the reason', async (t) => {
  const task = { sessionId: 'automation-1' };
  const home = homeWith(t, {
    schedule: schedule({ unsettled: task, unregistered: task }),
    desktop_automation: desktop({ unregistered: { workspaceId: 'gone' } }),
    workspace: workspace({ gone: { path: 'not/absolute' } }),
  });
  assert.partialDeepStrictEqual(await home.migrate(), { outcome: 'migrated', retargeted: 2 });
  const target = { kind: 'new', create: {} };
  const { tasks } = home.read('schedule').tables;
  assert.deepEqual(tasks, { unsettled: { target }, unregistered: { target } });
  assert.match(home.lines.join('\n'), /unsettled .*\(no Desk config names its workspace\)/);
  assert.match(
    home.lines.join('\n'),
    /unregistered .*\(workspace gone has no registered directory\)/,
  );
});

test('leaves stores alone that contain nothing of the app', async (t) => {
  const edited = desktop({ a: { title: 'b', pendingEdit: { token: 'x', previous: {} } } });
  for (const stores of [
    { desktop_automation: edited },
    { schedule: schedule({ a: { editToken: 'x' } }, 2), desktop_automation: edited },
    { schedule: schedule({ a: { status: 'on' } }) },
  ]) {
    const home = homeWith(t, stores);
    assert.deepEqual(await home.migrate(), { outcome: 'nothing-to-do' });
    for (const [name, store] of Object.entries(stores)) assert.deepEqual(home.read(name), store);
  }
  const home = homeWith(t, { schedule: schedule({ a: {} }), desktop_automation: edited });
  assert.partialDeepStrictEqual(await home.migrate(), { outcome: 'migrated', journals: 1 });
  assert.deepEqual(home.read('desktop_automation').tables.configs, { a: {} });
  assert.equal(home.read('schedule').unit.version, 1);
});

test('leaves stores alone that have an unknown format', async (t) => {
  const moving = schedule({ a: { editToken: 'x' } });
  const run = (record: unknown) => schedule({ a: { deliveryHistory: { records: [record] } } });
  const cases: readonly (readonly [stores: Readonly<Record<string, unknown>>, detail: string])[] = [
    [{ schedule: '{' }, 'schedule: not valid JSON'],
    [{ schedule: '[]' }, 'schedule: not a JSON object'],
    [{ schedule: { unit: {} } }, 'schedule: missing or foreign unit header'],
    [{ schedule: schedule([]) }, "schedule: table 'tasks' is not an object"],
    [{ schedule: schedule({ a: { owner: 1 } }) }, 'schedule: task a has unknown field "owner"'],
    [
      { schedule: run({ failure: {}, messageId: '' }) },
      'schedule: task a has a run record without a message id',
    ],
    [{ schedule: run(null) }, 'schedule: task a has a run record that is not an object'],
    [{ schedule: run({ cost: 1 }) }, 'schedule: task a has a run record with unknown field "cost"'],
    [{ schedule: moving, desktop_automation: '' }, 'desktop_automation: not valid JSON'],
    [
      { schedule: moving, desktop_automation: desktop({}, {}, 3) },
      'desktop_automation: unexpected version 3',
    ],
    [
      { schedule: moving, desktop_automation: desktop({ a: { pendingEdit: { token: 'y' } } }) },
      'desktop_automation: task a has an edit journal without previous settings',
    ],
  ];
  for (const [stores, detail] of cases) {
    const home = homeWith(t, stores);
    const writeFileAtomically = () => assert.fail('written');
    assert.partialDeepStrictEqual(await home.migrate({ writeFileAtomically }), {
      outcome: 'failed',
      detail,
    });
    assert.match(home.lines.join(), /migration failed at (read|plan): /);
  }
});
