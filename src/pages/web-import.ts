import type { WebImportAnswer, WebImportViewModel } from '../shell/channels.ts';
import { began, element, offer, pressOnReturn, query, say, showIcon } from './page.ts';

/** Built by the app for this very page. */
const model: WebImportViewModel = JSON.parse(query.get('state') ?? '');

document.documentElement.lang = model.locale;
document.title = model.heading;
showIcon();
say('badge', model.badge);
say('heading', model.heading);
say('summary', model.summary);
say('notice', model.notice);
list('stats', model.stats);
say('plugins-label', model.pluginsLabel);
list('plugins', model.plugins);
say('safety-note', model.safetyNote);

// The app answers by drawing another page, or this one again when the import failed.
const bridge = window.ravkWebImport;
const { primaryLabel, primaryBusyLabel, secondaryLabel } = model;
offer('import', { label: primaryLabel, busyLabel: primaryBusyLabel }, answer('import', 'skip'));
offer('skip', { label: secondaryLabel, busyLabel: secondaryLabel }, answer('skip', 'import'));
bridge?.onProgress((line) => say('progress', line));
pressOnReturn('import');

/** One answer takes the other away. */
function answer(choice: WebImportAnswer, other: WebImportAnswer) {
  return (
    bridge &&
    (async () => {
      const begun = await began(bridge.action(choice));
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
