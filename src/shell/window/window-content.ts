import type { CoreServices } from '../core-services.ts';
import { harnessThemePreference } from '../preferences.ts';
import { iconName } from '../process/installation.ts';

/** One of the app's own pages, with its parameters. */
export interface OwnPage {
  readonly name: 'splash' | 'login' | 'web-import';
  readonly query: Readonly<Record<string, string>>;
  /** True if the page depends only on its address, so that it need not be loaded again. */
  readonly isStatic?: boolean;
}

/**
 * Reasons to show a page instead of the agent's, by priority. "launch" lasts until a harness is
 * ready, "entry" from a sign-in until the user's next page is known.
 */
const CONTENT_SLOTS = ['import question', 'startup failure', 'sign-in', 'launch', 'entry'] as const;
export type ContentSlot = (typeof CONTENT_SLOTS)[number];

/** Pages that the main window shows instead of the agent's. */
export interface WindowContent {
  /** The page with the highest priority. */
  readonly top: { readonly slot: ContentSlot; readonly page: OwnPage } | undefined;
  put(slot: ContentSlot, page: OwnPage): void;
  clear(slot: ContentSlot): void;
  /**
   * Called when the top page has changed, and only then: loading a page again could swallow a
   * user's click. `opens` is true if a page was added.
   */
  onChanged(listener: (opens: boolean) => void): void;
}

export function createWindowContent(): WindowContent {
  const pages = new Map<ContentSlot, OwnPage>();
  const listeners: ((opens: boolean) => void)[] = [];

  function first() {
    for (const slot of CONTENT_SLOTS) {
      const page = pages.get(slot);
      if (page) return { slot, page };
    }
    return undefined;
  }

  function change(opens: boolean, act: () => void): void {
    const before = first()?.page;
    act();
    if (first()?.page === before) return;
    for (const listener of listeners) listener(opens);
  }

  return Object.freeze<WindowContent>({
    get top() {
      return first();
    },
    put: (slot, page) => change(true, () => pages.set(slot, page)),
    clear: (slot) => change(false, () => pages.delete(slot)),
    onChanged: (listener) => void listeners.push(listener),
  });
}

/** Returns what the main window shows: the page with the highest priority, else the agent, else the splash page. */
export function currentContent(
  core: CoreServices,
  harness: { readonly url: string | undefined },
): OwnPage | 'agent' {
  const { windowContent, wall } = core;
  if (windowContent.top) return windowContent.top.page;
  return harness.url && wall.admitted ? 'agent' : splashPage(core, 'starting');
}

/** Returns the splash page for a start, a backup of the harness's home, or a sign-out. */
export function splashPage(
  core: CoreServices,
  progress: 'starting' | 'backing-up' | 'leaving',
): OwnPage {
  const query = { theme: systemTheme(core), locale: core.locale(), progress };
  return { name: 'splash', query, isStatic: true };
}

export function failurePage(core: CoreServices): OwnPage {
  const icon = iconName(core.platform);
  const query = { theme: systemTheme(core), locale: core.locale(), icon, view: 'failure' };
  return { name: 'splash', query };
}

/**
 * Returns a page that gets its state in its address. It has the theme that the user chose in the
 * agent's page.
 */
export function pageWithState(
  core: CoreServices,
  name: 'login' | 'web-import',
  model: object,
): OwnPage {
  const theme = harnessThemePreference(core);
  return { name, query: { state: JSON.stringify(model), icon: iconName(core.platform), theme } };
}

const systemTheme = ({ platform }: CoreServices) => (platform.theme.dark ? 'dark' : 'light');
