import type { SessionManager } from '../account/index.ts';
import type { Environment } from '../common/environment.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import type { NetworkRequest } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import { createPageRequestRegistry } from './page-requests.ts';
import { harnessLocale } from './preferences.ts';

/** What every subsystem is built with; the rest is named where it is started. */
export interface Basics {
  readonly environment: Environment;
  /** The directory of everything that the app keeps. */
  readonly userData: string;
  readonly session: SessionManager;
  readonly request: NetworkRequest;
  readonly requests: PageRequestRegistry;
  /** To the main window's page. */
  readonly push: SendPush;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  readonly log: Log;
}

export function createBasics(app: AppContext): Basics {
  const { platform, environment, log } = app;
  return {
    environment,
    userData: platform.application.path('userData'),
    session: app.account.session,
    request: platform.request,
    requests: createPageRequestRegistry(app),
    push: app.window.push,
    locale: () => harnessLocale(app),
    quitting: () => app.quitting,
    log,
  };
}
