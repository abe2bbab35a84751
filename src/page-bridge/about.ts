import type { PageChannel } from '../common/page-channel.ts';
import { type AboutInfo, showAboutOnPage } from '../shell/page-api.ts';
import { aboutText, aboutTexts } from '../shell/texts.ts';
import css from './about.css' with { type: 'text' };
import { createElement, setText, toggleAttribute } from './closed-shadow-tree.ts';
import { createModal } from './modal.ts';
import { appendOverPage } from './theme.ts';

/** Dialog above the page with the versions of the app and the harness. */
export interface AboutDialog {
  /**
   * Adds the dialog to the page. Call when the document is ready. Shows what has arrived before.
   */
  mountAbout(): void;
}

export function createAboutDialog(
  channel: PageChannel,
  options: { readonly productName: string; readonly checkForUpdates: () => void },
): AboutDialog {
  const { productName, checkForUpdates } = options;
  /** Content of the dialog while it is open. */
  let aboutInfo: AboutInfo | undefined;

  const title = createElement('h1');
  const close = createElement('button', { className: 'close', type: 'button', textContent: '×' });
  const desktopLine = createElement('p', { id: 'desktop-version' });
  const harnessLine = createElement('p', { id: 'harness-version' });
  const hint = createElement('p', { className: 'hint' });
  const check = createElement('button', { className: 'action', type: 'button' });
  const header = createElement('header', {}, title, close);
  const modal = createModal({
    id: 'ravk-desktop-about-root',
    css,
    content: [header, desktopLine, harnessLine, hint, check],
    onDismiss: closeAbout,
  });

  // Screen readers read only the name and the description of a dialog that opens.
  modal.dialog.setAttribute('aria-describedby', `${desktopLine.id} ${harnessLine.id}`);

  function renderAbout(): void {
    if (!aboutInfo || !modal.host.isConnected) return;
    const { locale, desktopVersion, harnessVersion } = aboutInfo;
    const lines = aboutText(productName, desktopVersion, harnessVersion, locale);
    toggleAttribute(modal.dialog, 'lang', locale);
    toggleAttribute(modal.dialog, 'aria-label', lines.title);
    setText(title, lines.title);
    toggleAttribute(close, 'aria-label', aboutTexts.close[locale]);
    setText(desktopLine, lines.desktopLine);
    setText(harnessLine, lines.harnessLine);
    setText(hint, lines.hint);
    setText(check, aboutTexts.check[locale]);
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

  return Object.freeze<AboutDialog>({
    mountAbout() {
      appendOverPage([modal.host]);
      renderAbout();
    },
  });
}
