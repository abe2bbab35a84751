/**
 * Addresses that a page may open in its own view. All others lead to an empty page, or to a browser
 * error.
 */
const ALLOWED_ADDRESS = /^https?:/;

/**
 * Blocks navigations to "tel:", "mailto:" and the schemes of other programs. Also blocks "blob:"
 * and similar addresses, because they belong to no site and no site rule could apply to them.
 */
export function blockExternalNavigations(tell: (address: string) => void): void {
  navigation.addEventListener('navigate', (event) => {
    const isDownload = event.downloadRequest !== null;
    if (isDownload || ALLOWED_ADDRESS.test(event.destination.url)) return;
    event.preventDefault();
    tell(event.destination.url);
  });
}

/** Blocks "mailto:" links in a frame, which would show a browser error instead of its page. */
export function blockMailLinks(): void {
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.url.startsWith('mailto:')) event.preventDefault();
  });
}

/** Blocks forms that send data to a new window, because that data would be lost. */
export function blockNewWindowForms(tell: (address: string) => void): void {
  addEventListener('submit', (event) => {
    const form = event.target;
    if (!(form instanceof HTMLFormElement)) return;
    const attribute = (name: string) =>
      event.submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? '';
    const isPost = attribute('method').toLowerCase() === 'post';
    if (!isPost || attribute('target').toLowerCase() !== '_blank') return;
    event.preventDefault();
    tell(URL.parse(attribute('action'), document.baseURI)?.href ?? '');
  });
}
