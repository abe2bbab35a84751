import type { CoreServices } from '../core-services.ts';
import { harnessThemePreference } from '../preferences.ts';
import { iconName } from '../process/installation.ts';

/** One of the app's own pages, with what it is told. */
export interface OwnPage {
  readonly name: 'splash' | 'login' | 'web-import';
  readonly query: Readonly<Record<string, string>>;
  /** The same address always shows the same, so a window that has it is left as it is. */
  readonly isStatic?: boolean;
}

/**
 * Who may have a page before the agent's, the most urgent first. A "launch" brings up a harness; an "entry"
 * lasts from a sign-in until it is known what the person gets to see.
 */
const CONTENT_SLOTS = ['import question', 'startup failure', 'sign-in', 'launch', 'entry'] as const;
export type ContentSlot = (typeof CONTENT_SLOTS)[number];

/** The pages that the main window has to show before the agent. */
export interface WindowContent {
  /** The most urgent place that has a page. */
  readonly top: { readonly place: ContentSlot; readonly page: OwnPage } | undefined;
  put(place: ContentSlot, page: OwnPage): void;
  clear(place: ContentSlot): void;
  /**
   * Told when the first page is another one, and for nothing less: whoever draws a page once more takes
   * it from under a person's click. `opens`: it was put there, so there is something new to see.
   */
  onChanged(listener: (opens: boolean) => void): void;
}

export function createWindowContent(): WindowContent {
  const pages = new Map<ContentSlot, OwnPage>();
  const listeners: ((opens: boolean) => void)[] = [];

  function first() {
    for (const place of CONTENT_SLOTS) {
      const page = pages.get(place);
      if (page) return { place, page };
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
    put: (place, page) => change(true, () => pages.set(place, page)),
    clear: (place) => change(false, () => pages.delete(place)),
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

/** What the person waits for: the agent, a copy of what they have, or the end of their session. */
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

/** In the harness's theme, which belongs to the person who is about to go there. */
export function pageWithState(
  core: CoreServices,
  name: 'login' | 'web-import',
  model: object,
): OwnPage {
  const theme = harnessThemePreference(core);
  return { name, query: { state: JSON.stringify(model), icon: iconName(core.platform), theme } };
}

const systemTheme = ({ platform }: CoreServices) => (platform.theme.dark ? 'dark' : 'light');
