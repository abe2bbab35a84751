const ROOT_ATTRIBUTES = ['data-kv-theme-source', 'data-theme'];
const BODY_ATTRIBUTE = 'data-kv-dark-theme';

/**
 * Adds the app's own elements to the page, above its content, and gives them the page's theme.
 * Skips an element whose id the page already has.
 */
export function appendOverPage(hosts: readonly HTMLElement[]): void {
  document.documentElement.append(...hosts.filter(({ id }) => !document.getElementById(id)));
  followAppTheme((dark) => {
    for (const host of hosts) host.dataset.theme = dark ? 'dark' : 'light';
  });
}

/** Calls `apply` now, and whenever the page changes between light and dark. */
function followAppTheme(apply: (dark: boolean) => void): void {
  const system = matchMedia('(prefers-color-scheme: dark)');
  let dark: boolean | undefined;

  function follow(): void {
    const now = appThemeIsDark(system);
    if (now !== dark) apply(now);
    dark = now;
  }
  const observer = new MutationObserver(() => {
    watchBody();
    follow();
  });
  function watchBody(): void {
    if (document.body) observer.observe(document.body, { attributeFilter: [BODY_ATTRIBUTE] });
  }

  observer.observe(document.documentElement, { childList: true, attributeFilter: ROOT_ATTRIBUTES });
  watchBody();
  system.addEventListener('change', follow);
  follow();
}

/**
 * Returns true if the page is dark. The harness's page marks its body when it is dark, and its root
 * element as soon as a theme is chosen.
 */
function appThemeIsDark(system: MediaQueryList): boolean {
  const root = document.documentElement;
  if (document.body?.hasAttribute(BODY_ATTRIBUTE)) return true;
  if (root.hasAttribute('data-kv-theme-source')) return false;
  const theme = root.getAttribute('data-theme');
  return theme === 'dark' || (theme !== 'light' && system.matches);
}
