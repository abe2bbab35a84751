import type { DesktopWindow, MessageOptions, WindowColors } from '../platform.ts';
import type { BrowserRun } from './start/browser-run.ts';
import type { OwnedWindow } from './window.ts';

/**
 * Shows a message in the given window, in any visible one, or in a window of its own. Returns the
 * index of the chosen button.
 */
export async function showMessage(
  message: MessageOptions,
  {
    owner,
    windows,
    run,
    colors,
  }: {
    readonly owner: DesktopWindow | undefined;
    readonly windows: Iterable<OwnedWindow>;
    readonly run: () => BrowserRun;
    readonly colors: WindowColors;
  },
): Promise<number> {
  const owned = [...windows].find(({ window }) => (owner ? window === owner : window.visible));
  if (!owned) return showMessageInOwnWindow(message, run(), colors);
  // The message blocks its window, so the user must see it.
  owned.window.show();
  const { call } = await owned.opening;
  return call('showMessage', message).catch(() => message.cancelIndex);
}

async function showMessageInOwnWindow(
  message: MessageOptions,
  run: BrowserRun,
  colors: WindowColors,
): Promise<number> {
  const opening = run.takeWindow();
  try {
    return await (await opening).call('showMessageAlone', message, colors);
  } catch {
    // The user has closed the window.
    return message.cancelIndex;
  } finally {
    const { browser } = run.process.connection;
    opening.then(
      ({ targetId }) => browser.tell('Target.closeTarget', { targetId }),
      () => {},
    );
  }
}
