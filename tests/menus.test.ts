import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

const TYPED_AND_SELECTED = `(() => {
  const { value, selectionStart, selectionEnd } = document.querySelector('#composer textarea') ?? {};
  return value + ', ' + (selectionEnd - selectionStart);
})()`;

test('a person commands the app by its menus', async (t) => {
  const { user, directory, desktop } = await startSignedInApp(t);
  const choose = async (command: string) => {
    await user.opensMenu();
    await user.clicks(command);
  };

  await t.test('the menu speaks the language that they choose on the page', async () => {
    await choose('设置…');
    await user.clicks('English');
    await user.sees('Appearance');
    await choose('Settings…');
    await user.sees('What would you like to work on?');
  });

  await t.test('its commands reach the app, the page and the system', async () => {
    await choose('Show Agent Log');
    await eventually(() =>
      desktop.calls.some(
        ({ operation, values }) =>
          operation === 'reveal-path' && values[0] === join(directory, 'logs', 'harness.log'),
      ),
    );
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

  await t.test('a right click offers what can be done there', async () => {
    const composer = 'Ask a question, or hand over a task';
    const becomes = (wanted: string) =>
      eventually(async () => (await user.evaluate(TYPED_AND_SELECTED)) === wanted);
    // The menu tells what could be done when it was opened, so each step waits for the one before.
    const choose = async (command: string, wanted: string) => {
      await user.rightClicks(composer);
      await user.clicks(command);
      await becomes(wanted);
    };
    await user.clicks(composer);
    await user.types('half a thought');
    await becomes('half a thought, 0');
    await choose('Select All', 'half a thought, 14');
    await choose('Cut', ', 0');
    await choose('Paste', 'half a thought, 0');
  });

  await t.test('what is around the page follows the theme that they choose there', async () => {
    const ground = async () => {
      await user.opensMenu();
      await user.sees('F11');
      const color = await user.evaluate('document.documentElement.style.background');
      await user.presses('Escape');
      return color;
    };
    await user.presses(',', 'control');
    await user.clicks('Dark');
    await eventually(async () => (await ground()) === 'rgb(20, 20, 22)');
    await user.clicks('Light');
    await eventually(async () => (await ground()) === 'rgb(248, 248, 246)');
    await user.clicks('New conversation');
    await user.sees('What would you like to work on?');
  });
});
