import type { Ground } from '../ground.ts';
import { harnessThemePreference } from '../preferences.ts';
import { iconName } from '../process/installation.ts';

/** One of the app's own pages, with what it is told. */
export interface OwnPage {
  readonly name: 'splash' | 'login' | 'web-import';
  readonly query: Readonly<Record<string, string>>;
  /** The same address always shows the same, so a window that has it is left as it is. */
  readonly unchanging?: boolean;
}

/**
 * Who may have a page before the agent's, the most urgent first. A "launch" brings up a harness; an "entry"
 * lasts from a sign-in until it is known what the person gets to see.
 */
const PLACES = ['import question', 'startup failure', 'sign-in', 'launch', 'entry'] as const;
export type Place = (typeof PLACES)[number];

/** The pages that the main window has to show before the agent. */
export interface Stage {
  /** The most urgent place that has a page. */
  readonly first: { readonly place: Place; readonly page: OwnPage } | undefined;
  put(place: Place, page: OwnPage): void;
  clear(place: Place): void;
  /**
   * Told when the first page is another one, and for nothing less: whoever draws a page once more takes
   * it from under a person's click. `opens`: it was put there, so there is something new to see.
   */
  onChanged(listener: (opens: boolean) => void): void;
}

export function createStage(): Stage {
  const pages = new Map<Place, OwnPage>();
  const listeners: ((opens: boolean) => void)[] = [];

  function first() {
    for (const place of PLACES) {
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

  return Object.freeze<Stage>({
    get first() {
      return first();
    },
    put: (place, page) => change(true, () => pages.set(place, page)),
    clear: (place) => change(false, () => pages.delete(place)),
    onChanged: (listener) => void listeners.push(listener),
  });
}

/** What the main window shows: the first page on the stage, else the agent, else that it is on its way. */
export function whatToShow(
  ground: Ground,
  harness: { readonly url: string | undefined },
): OwnPage | 'agent' {
  const { stage, wall } = ground;
  if (stage.first) return stage.first.page;
  return harness.url && wall.admitted ? 'agent' : splashPage(ground, 'starting');
}

/** What the person waits for: the agent, a copy of what they have, or the end of their session. */
export function splashPage(
  ground: Ground,
  progress: 'starting' | 'backing-up' | 'leaving',
): OwnPage {
  const query = { theme: systemTheme(ground), locale: ground.locale(), progress };
  return { name: 'splash', query, unchanging: true };
}

export function failurePage(ground: Ground): OwnPage {
  const icon = iconName(ground.platform);
  const query = { theme: systemTheme(ground), locale: ground.locale(), icon, view: 'failure' };
  return { name: 'splash', query };
}

/** In the harness's theme, which belongs to the person who is about to go there. */
export function modelPage(ground: Ground, name: 'login' | 'web-import', model: object): OwnPage {
  const theme = harnessThemePreference(ground);
  return { name, query: { state: JSON.stringify(model), icon: iconName(ground.platform), theme } };
}

const systemTheme = ({ platform }: Ground) => (platform.theme.dark ? 'dark' : 'light');
