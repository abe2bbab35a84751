import {
  isLoginPage,
  isSplashPage,
  isTrustedAppUrl,
  isWebImportPage,
  isWindowsMenuPage,
} from '../common/page-address.ts';
import type { PageRequestRegistry, PageSenderRule } from '../common/page-channel.ts';
import type { PageSender } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import { isRunningHarness } from './main-window.ts';

interface SenderTest {
  passes(app: AppContext, sender: PageSender): boolean;
  /** What the refused page is told; {product} is the environment's product name. */
  readonly refusal: string;
  /** The page of the app's own that the request belongs to; another is answered, not refused. */
  readonly belongsTo?: (address: string) => boolean;
}

const mainWindow: SenderTest = {
  passes: (app, sender) => sender.mainFrame && isMainWindowPage(app, sender),
  refusal: 'This action is only available from the main {product} window.',
};

/** Nothing but the app loads that page, and only into the menu's own view. */
const windowsMenuPage: SenderTest = {
  passes: (_app, sender) => sender.mainFrame && isWindowsMenuPage(sender.address),
  refusal: 'This action is only available from the Windows application menu.',
};

/** From the word in a request's declaration to its test and its refusal. */
const SENDER_TESTS: Readonly<Record<PageSenderRule, SenderTest>> = {
  'main-window': mainWindow,
  'shown-page': { ...mainWindow, passes: isShown },
  'main-window-any-frame': {
    passes: isMainWindowPage,
    refusal: 'Harness restart is only available from the {product} window.',
  },
  'own-page': {
    passes: (_app, sender) => sender.mainFrame && isTrustedAppUrl(sender.address),
    refusal: 'Update actions are only available from the app’s own pages.',
  },
  'directory-picker': {
    ...mainWindow,
    refusal: 'Directory picker requests are only allowed from the main Harness window',
  },
  locale: {
    ...mainWindow,
    refusal: 'Locale bootstrap is only available to the main window',
  },
  'harness-page': {
    passes: (app, sender) =>
      mainWindow.passes(app, sender) && isRunningHarness(app, sender.address),
    refusal: 'desktop browser: rejected IPC from a non-product document',
  },
  'windows-menu-page': windowsMenuPage,
  menu: {
    passes: (app, sender) => mainWindow.passes(app, sender) || windowsMenuPage.passes(app, sender),
    refusal: 'This action is only available from the {product} window.',
  },
  'splash-page': { ...mainWindow, belongsTo: isSplashPage },
  'login-page': { ...mainWindow, belongsTo: isLoginPage },
  'web-import-page': { ...mainWindow, belongsTo: isWebImportPage },
};

/** The main window's page, while it shows the running harness or a page of the app's own. */
function isMainWindowPage(app: AppContext, sender: PageSender): boolean {
  const { address } = sender.page;
  return isShown(app, sender) && (address.startsWith('file:') || isRunningHarness(app, address));
}

function isShown(app: AppContext, { page }: PageSender): boolean {
  return app.window.current?.page === page;
}

/** Refuses a wrong sender before any handler runs. */
export function createPageRequestRegistry(app: AppContext): PageRequestRegistry {
  return Object.freeze<PageRequestRegistry>({
    handle(declaration, handler) {
      const test = SENDER_TESTS[declaration.sender];
      app.platform.pageRequests.handle(declaration.channel, (sender, values) => {
        if (!test.passes(app, sender)) {
          const product = app.environment.identity.productName;
          throw new Error(test.refusal.replace('{product}', product));
        }
        if (test.belongsTo && !test.belongsTo(sender.address)) return declaration.elsewhere;
        return handler(values, sender);
      });
    },
  });
}
