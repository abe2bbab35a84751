import type { WebImportAnswer, WebImportViewModel } from '../shell/channels.ts';
import {
  bindBusyButton,
  clickOnEnter,
  element,
  query,
  setElementText,
  showIcon,
  wasStarted,
} from './page.ts';

/** Built by the app for this very page. */
const model: WebImportViewModel = JSON.parse(query.get('state') ?? '');

document.documentElement.lang = model.locale;
document.title = model.heading;
showIcon();
setElementText('badge', model.badge);
setElementText('heading', model.heading);
setElementText('summary', model.summary);
setElementText('notice', model.notice);
list('stats', model.stats);
setElementText('plugins-label', model.pluginsLabel);
list('plugins', model.plugins);
setElementText('safety-note', model.safetyNote);

// The app answers by drawing another page, or this one again when the import failed.
const bridge = window.ravkWebImport;
const { primaryLabel, primaryBusyLabel, secondaryLabel } = model;
bindBusyButton(
  'import',
  { label: primaryLabel, busyLabel: primaryBusyLabel },
  answer('import', 'skip'),
);
bindBusyButton(
  'skip',
  { label: secondaryLabel, busyLabel: secondaryLabel },
  answer('skip', 'import'),
);
bridge?.onProgress((line) => setElementText('progress', line));
clickOnEnter('import');

/** One answer takes the other away. */
function answer(choice: WebImportAnswer, other: WebImportAnswer) {
  return (
    bridge &&
    (async () => {
      const begun = await wasStarted(bridge.action(choice));
      element(other, HTMLButtonElement).disabled = begun;
      return begun;
    })
  );
}

/** The names of plugins are whatever their makers chose. */
function list(id: string, texts: readonly string[]): void {
  const place = element(id, HTMLUListElement);
  place.hidden = texts.length === 0;
  for (const text of texts) {
    const item = document.createElement('li');
    item.textContent = text;
    place.append(item);
  }
}
