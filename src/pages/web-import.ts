import type { WebImportAnswer, WebImportViewModel } from '../shell/page-api.ts';
import {
  bindBusyButton,
  clickOnEnter,
  element,
  setElementText,
  showModel,
  wasStarted,
} from './page.ts';

const model = showModel<WebImportViewModel>();

setElementText('badge', model.badge);
setElementText('notice', model.notice);
list('stats', model.stats);
setElementText('plugins-label', model.pluginsLabel);
list('plugins', model.plugins);
setElementText('safety-note', model.safetyNote);

// The app responds by loading another page, or this one again if the import failed.
const bridge = window.ravkWebImport;
const { primaryLabel, primaryBusyLabel, secondaryLabel } = model;
bindBusyButton(
  'import',
  { label: primaryLabel, busyLabel: primaryBusyLabel },
  choose('import', 'skip'),
);
bindBusyButton(
  'skip',
  { label: secondaryLabel, busyLabel: secondaryLabel },
  choose('skip', 'import'),
);
bridge?.onProgress((line) => setElementText('progress', line));
clickOnEnter('import');

/** Returns the action of a button, which also disables the other one. */
function choose(choice: WebImportAnswer, other: WebImportAnswer) {
  return (
    bridge &&
    (async () => {
      const started = await wasStarted(bridge.action(choice));
      element(other, HTMLButtonElement).disabled = started;
      return started;
    })
  );
}

/** Sets texts, not HTML, because plugins can have any name. */
function list(id: string, texts: readonly string[]): void {
  const target = element(id, HTMLUListElement);
  target.hidden = texts.length === 0;
  for (const text of texts) {
    const item = document.createElement('li');
    item.textContent = text;
    target.append(item);
  }
}
