import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

const TEXT_AND_SELECTION_LENGTH = `(() => {
  const { value, selectionStart, selectionEnd } = document.querySelector('#composer textarea') ?? {};
  return value + ', ' + (selectionEnd - selectionStart);
})()`;

test('offers the commands of the app in menus', async (t) => {
  const { user, directory, desktop } = await startSignedInApp(t);
  const choose = async (command: string) => {
    await user.opensMenu();
    await user.clicks(command);
  };

  await t.test('shows the menu in the language that the user has chosen', async () => {
    await choose('设置…');
    await user.clicks('English');
    await user.sees('Appearance');
    await choose('Settings…');
    await user.sees('What would you like to work on?');

    const month = 'new Date(0).toLocaleDateString(undefined, { month: "long" })';
    assert.match(String(await user.evaluate(month)), /January|December/);
    const outerPage = await openPage(join(directory, 'browser'), 'app');
    t.after(outerPage.close);
    assert.equal(await outerPage.evaluate('document.documentElement.lang'), 'en-US');
    await user.evaluate(`void setTimeout(() => confirm('Go on?'))`);
    const button = `document.querySelector('.page-dialog button')`;
    await eventually(async () => (await outerPage.evaluate(`${button}?.textContent`)) === 'Cancel');
    await outerPage.evaluate(`${button}.click()`);
  });

  await t.test('runs commands in the app, the page and the system', async () => {
    await choose('Show Agent Log');
    await eventually(() =>
      desktop.calls.some(
        ({ operation, values }) =>
          operation === 'reveal-path' && values[0] === join(directory, 'logs', 'harness.log'),
      ),
    );
    desktop.fail('reveal-path', '"xdg-open" is not installed.');
    await choose('Show Agent Log');
    await user.sees(join(directory, 'logs', 'harness.log'));
    await user.clicks('OK');

    await choose('Export Session Log…');
    await user.clicks('Close');

    await choose('Zoom In');
    const zoomLevel = () =>
      JSON.parse(readFileSync(join(directory, 'window-state.json'), 'utf8')).zoomLevel;
    await eventually(() => zoomLevel() === 0.5);
    await choose('Actual Size');
    await eventually(() => zoomLevel() === 0);
    await choose('About Orvane AI Dev');
    await user.clicks('Close');
  });

  await t.test('offers editing commands after a right click', async () => {
    const composer = 'Ask a question, or hand over a task';
    const untilFieldShows = (wanted: string) =>
      eventually(async () => (await user.evaluate(TEXT_AND_SELECTION_LENGTH)) === wanted);
    // The menu offers only what was possible when it opened, so each step waits for the last one.
    const choose = async (command: string, wanted: string) => {
      await user.rightClicks(composer);
      await user.clicks(command);
      await untilFieldShows(wanted);
    };
    await user.clicks(composer);
    await user.types('half a thought');
    await untilFieldShows('half a thought, 0');
    await choose('Select All', 'half a thought, 14');
    await choose('Cut', ', 0');
    await choose('Paste', 'half a thought, 0');
  });

  await t.test('applies the theme of the page to the rest of the window', async () => {
    const windowBackground = async () => {
      await user.opensMenu();
      await user.sees('F11');
      const color = await user.evaluate('document.documentElement.style.background');
      await user.presses('Escape');
      return color;
    };
    await user.presses(',', 'control');
    await user.clicks('Dark');
    await eventually(async () => (await windowBackground()) === 'rgb(20, 20, 22)');
    await user.clicks('Light');
    await eventually(async () => (await windowBackground()) === 'rgb(248, 248, 246)');
    // Dialogs of the page also dim the title bar.
    await choose('About Orvane AI Dev');
    await eventually(async () => (await windowBackground()) === 'rgb(149, 149, 148)');
    await user.clicks('Close');
    await eventually(async () => (await windowBackground()) === 'rgb(248, 248, 246)');
    await user.clicks('New conversation');
    await user.sees('What would you like to work on?');
  });
});
