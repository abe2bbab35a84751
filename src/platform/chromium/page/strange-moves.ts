/** Where a page may lead its own window. The rest ends on an empty page, or on an error of the browser's. */
const WAYS = /^https?:/;
/** What a page that is none of the app's may show as well. */
const OWN_CONTENT = /^(https?|about|blob|data):/;

/** Refuses the page's links and moves to "tel:", "mailto:" and programs' own schemes, before it is left. */
export function refuseStrangeMoves({ ofApp }: { readonly ofApp: boolean }): void {
  const ways = ofApp ? WAYS : OWN_CONTENT;
  navigation.addEventListener('navigate', (event) => {
    const download = event.downloadRequest !== null;
    if (!download && !ways.test(event.destination.url)) event.preventDefault();
  });
}

/** Refuses forms that send something to a new window. The page never gets that, and it would be lost. */
export function refuseStrayForms(): void {
  addEventListener('submit', (event) => {
    const form = event.target;
    if (!(form instanceof HTMLFormElement)) return;
    const chosen = (name: string) =>
      event.submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? '';
    const sends = chosen('method').toLowerCase() === 'post';
    if (sends && chosen('target').toLowerCase() === '_blank') event.preventDefault();
  });
}
