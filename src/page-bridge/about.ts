import type { PageChannel } from '../common/page-channel.ts';
import { type AboutInfo, showAboutOnPage } from '../shell/channels.ts';
import { aboutText, aboutTexts } from '../shell/texts.ts';
import css from './about.css' with { type: 'text' };
import { create, mark, say } from './closed-tree.ts';
import { createModal } from './modal.ts';
import { placeOverPage } from './theme.ts';

/** Which versions run, over the page. */
export interface About {
  /** Once the page is there. What has come before is shown then. */
  mountAbout(): void;
}

export function createAbout(
  channel: PageChannel,
  options: { readonly productName: string; readonly checkForUpdates: () => void },
): About {
  const { productName, checkForUpdates } = options;
  /** While it is open. */
  let aboutInfo: AboutInfo | undefined;

  const title = create('h1');
  const close = create('button', { className: 'close', type: 'button', textContent: '×' });
  const desktopLine = create('p');
  const harnessLine = create('p');
  const hint = create('p', { className: 'hint' });
  const check = create('button', { className: 'action', type: 'button' });
  const header = create('header', {}, title, close);
  const modal = createModal({
    id: 'ravk-desktop-about-root',
    css,
    content: [header, desktopLine, harnessLine, hint, check],
    onDismiss: closeAbout,
  });

  function renderAbout(): void {
    if (!aboutInfo || !modal.host.isConnected) return;
    const { locale, desktopVersion, harnessVersion } = aboutInfo;
    const lines = aboutText(productName, desktopVersion, harnessVersion, locale);
    mark(modal.dialog, 'lang', locale);
    mark(modal.dialog, 'aria-label', lines.title);
    say(title, lines.title);
    mark(close, 'aria-label', aboutTexts.close[locale]);
    say(desktopLine, lines.desktopLine);
    say(harnessLine, lines.harnessLine);
    say(hint, lines.hint);
    say(check, aboutTexts.check[locale]);
    modal.show(close, check);
  }

  function closeAbout(): void {
    aboutInfo = undefined;
    modal.close();
  }

  close.addEventListener('click', closeAbout);
  check.addEventListener('click', () => {
    closeAbout();
    checkForUpdates();
  });
  channel.subscribe(showAboutOnPage, (info) => {
    aboutInfo = info;
    renderAbout();
  });

  return Object.freeze<About>({
    mountAbout() {
      placeOverPage([modal.host]);
      renderAbout();
    },
  });
}
