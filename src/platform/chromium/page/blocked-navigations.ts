/** Where a page may lead its own window. The rest ends on an empty page, or on an error of the browser's. */
const WAYS = /^https?:/;

/**
 * Refuses the page's moves to "tel:", "mailto:" and programs' own schemes, before it is left, and to
 * what it has made itself, which has no site that a rule could speak of.
 */
export function blockExternalNavigations(tell: (address: string) => void): void {
  navigation.addEventListener('navigate', (event) => {
    const download = event.downloadRequest !== null;
    if (download || WAYS.test(event.destination.url)) return;
    event.preventDefault();
    tell(event.destination.url);
  });
}

/** For a frame. The browser opens no mail program, and would show an error in the place of its page. */
export function blockMailLinks(): void {
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.url.startsWith('mailto:')) event.preventDefault();
  });
}

/** Refuses forms that send something to a new window. The page never gets that, and it would be lost. */
export function blockNewWindowForms(tell: (address: string) => void): void {
  addEventListener('submit', (event) => {
    const form = event.target;
    if (!(form instanceof HTMLFormElement)) return;
    const chosen = (name: string) =>
      event.submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? '';
    const sends = chosen('method').toLowerCase() === 'post';
    if (!sends || chosen('target').toLowerCase() !== '_blank') return;
    event.preventDefault();
    tell(URL.parse(chosen('action'), document.baseURI)?.href ?? '');
  });
}
