import type { DesktopWindow, MessageOptions, WindowColors } from '../platform.ts';
import type { BrowserRun } from './browser-run.ts';
import type { OwnedWindow } from './window.ts';

/** Asks the person in a window of the app, or in one of the message's own. */
export async function showMessage(
  message: MessageOptions,
  {
    owner,
    windows,
    run,
    look,
  }: {
    readonly owner: DesktopWindow | undefined;
    readonly windows: Iterable<OwnedWindow>;
    readonly run: () => BrowserRun;
    readonly look: WindowColors;
  },
): Promise<number> {
  const owned = [...windows].find(({ window }) => (owner ? window === owner : window.visible));
  if (!owned) return showMessageAlone(message, run(), look);
  // A message that nobody sees is never answered.
  owned.window.show();
  const { call } = await owned.opening;
  return call('showMessage', message).catch(() => message.cancelIndex);
}

async function showMessageAlone(
  message: MessageOptions,
  run: BrowserRun,
  look: WindowColors,
): Promise<number> {
  const opening = run.takeWindow();
  try {
    return await (await opening).call('showMessageAlone', message, look);
  } catch {
    // Closed by the person, at whatever point.
    return message.cancelIndex;
  } finally {
    const { browser } = run.process.connection;
    opening.then(
      ({ targetId }) => browser.tell('Target.closeTarget', { targetId }),
      () => {},
    );
  }
}
