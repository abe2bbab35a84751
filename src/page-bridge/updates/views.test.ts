import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createUpdatesBridge } from './bridge.ts';
import { updateCardText, updateCardView } from './card-view.ts';
import { createUpdateDialogRoute, type OpenDialogRequest } from './dialog-route.ts';
import { updateDialogText, updateDialogView } from './dialog-view.ts';

const downloaded = { phase: 'downloaded', currentVersion: '1.3.0', availableVersion: '1.4.0' };

/** Returns the card's content in English. */
function cardOf(status: unknown, installing = false): string {
  const view = updateCardView(status, installing);
  if (!view) return '';
  const lines = [view.title, view.description, view.action?.label].flatMap((line) => line ?? []);
  return [view.kind, ...lines.map((line) => updateCardText(line, 'en'))].join(' | ');
}

test('shows a downloaded version, its installation, and errors on the card', () => {
  const failed = (code: string) => ({ phase: 'error', code, currentVersion: '1.3.0' });
  const cases: readonly (readonly [status: unknown, installing: boolean, card: string | RegExp])[] =
    [
      [downloaded, false, 'ready | New version 1.4.0 | Restart to update'],
      [{ phase: 'downloaded' }, false, 'ready | New version  | Restart to update'],
      [{ ...downloaded, dismissed: true }, false, ''],
      [{ ...downloaded, dismissed: true }, true, 'installing | Installing update'],
      [failed('install-failed'), false, /^failed .* The update was not installed.* \| Retry$/],
      [failed('install-timeout'), true, /^failed .* The update did not finish.* \| Retry$/],
      [failed('check-failed'), false, ''],
      [failed('constructor'), false, ''],
      [{ phase: 'downloading', percent: 5 }, false, ''],
      ['downloaded', false, ''],
      [null, true, ''],
    ];
  for (const [status, installing, card] of cases) {
    const text = cardOf(status, installing);
    if (card instanceof RegExp) assert.match(text, card);
    else assert.equal(text, card);
  }
});

/** Returns the dialog's content in English. */
function dialogOf(status: unknown, flags: readonly string[] = []): string {
  const view = updateDialogView(status, {
    opening: flags.includes('opening'),
    requestFailed: flags.includes('requestFailed'),
    installing: flags.includes('installing'),
  });
  const text = (line: Parameters<typeof updateDialogText>[0]) => updateDialogText(line, 'en');
  return [
    text(view.message),
    ...(view.hint ? [text(view.hint)] : []),
    ...(view.percent === undefined ? [] : [`${view.percent}`]),
    ...view.actions.map(
      ({ label, disabled }) => `[${text({ key: label, params: {} })}]${disabled ? ' off' : ''}`,
    ),
    ...(view.downloadPage ? ['link'] : []),
  ].join(' ');
}

test('shows the state of the update in the dialog, but no older one during a check', () => {
  const current = { currentVersion: '1.3.0' };
  const loading = { ...current, phase: 'downloading', availableVersion: '1.4.0' };
  const checking = 'Checking for updates…';
  const latest = 'v1.3.0 is the latest version [Got it]';
  const notChecked = 'Couldn’t check for updates. Try again later. [Try again] link';
  const generic = 'Couldn’t check for or download the update. [Try again] link';
  const cases: readonly (readonly [status: unknown, flags: string, dialog: string])[] = [
    [undefined, '', checking],
    [{ phase: 'idle' }, '', checking],
    [{ ...current, phase: 'installing' }, '', checking],
    [{ ...current, phase: 'idle' }, '', latest],
    [{ ...current, phase: 'unsupported', code: 'no-update-origin' }, '', latest],
    [{ ...current, phase: 'up-to-date' }, 'opening', checking],
    [{ ...current, phase: 'error', code: 'check-failed' }, 'opening', checking],
    [{ ...current, phase: 'error', code: 'check-failed' }, '', notChecked],
    [{ ...current, phase: 'error', code: 'toString' }, '', generic],
    [{ ...current, phase: 'idle' }, 'requestFailed', notChecked],
    [{ ...current, phase: 'idle' }, 'requestFailed opening', checking],
    [
      { ...current, phase: 'available', availableVersion: '1.4.0' },
      'opening',
      'Found v1.4.0, downloading 0% 0 [Download in background]',
    ],
    [
      { ...loading, percent: 99.5 },
      '',
      'Found v1.4.0, downloading 100% 100 [Download in background]',
    ],
    [
      { ...loading, availableVersion: undefined, percent: Number.NaN, stalled: true },
      '',
      'Found a new version, downloading 0% Downloading slowly, still in progress… 0 [Download in background]',
    ],
    [downloaded, '', 'v1.4.0 is ready to install [Restart to update]'],
    [downloaded, 'installing', 'v1.4.0 is ready to install [Restarting…] off'],
  ];
  for (const [status, flags, dialog] of cases) {
    assert.equal(dialogOf(status, flags.split(' ')), dialog);
  }
});

test('lets the latest listener show the dialog, or else the app', (t) => {
  const complaint = t.mock.method(console, 'error', () => {});
  const shown: string[] = [];
  const by = (name: string) => (request: OpenDialogRequest) =>
    void shown.push(`${name} ${request.check}`);
  const route = createUpdateDialogRoute(by('app'));
  const first = by('first');

  route.open({ check: true });
  const releaseFirst = route.take(first);
  const releaseSame = route.take(first);
  const releaseBroken = route.take(() => {
    throw new Error('no dialog here');
  });
  route.open({ check: true });
  releaseBroken();
  releaseSame();
  releaseSame();
  route.open({ check: false });
  releaseFirst();
  route.open({ check: false });

  assert.deepEqual(shown, ['app true', 'app true', 'first false', 'app false']);
  assert.equal(complaint.mock.callCount(), 1);
  assert.throws(() => Reflect.apply(route.take, undefined, [{}]), /onOpenDialog needs a listener/);
});

test('accepts only exact values in the page global', async () => {
  const answers: unknown[] = [true, 'true', undefined];
  const claims: number[] = [];
  const updates = createUpdatesBridge(
    {
      request: async () => answers.shift() as never,
      subscribe: () => () => {},
    },
    {
      route: createUpdateDialogRoute(() => {}),
      setDisplayClaims: (count) => void claims.push(count),
    },
  );
  const opened = [1, 2, 3].map(() => updates.openDownloadPage());
  assert.deepEqual(await Promise.all(opened), [true, false, false]);

  assert.equal(updates.cardView(downloaded, 'yes')?.kind, 'ready');
  assert.equal(updates.dialogView(downloaded, { installing: 1 }).actions[0]?.disabled, false);
  assert.equal(updates.dialogView(downloaded).tone, 'ready');
  assert.throws(
    () => Reflect.apply(updates.onChanged, undefined, []),
    /onChanged needs a listener/,
  );

  const release = updates.claimDisplay();
  updates.claimDisplay();
  release();
  release();
  assert.deepEqual(claims, [1, 2, 1]);
});
