import { fillIn } from '../../common/language.ts';
import {
  isLoginPage,
  isSplashPage,
  isTrustedAppUrl,
  isWebImportPage,
  isWindowsMenuPage,
} from '../../common/page-address.ts';
import type { PageRequestRegistry, PageSenderRule } from '../../common/page-channel.ts';
import type { PageSender } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { Harness } from '../harness/harness.ts';
import { isRunningHarness, type MainWindow } from './main-window.ts';

/** Data by which a request's sender is recognized. */
interface SenderContext {
  readonly window: Pick<MainWindow, 'current'>;
  readonly harness: Pick<Harness, 'url'>;
}

interface SenderTest {
  passes(context: SenderContext, sender: PageSender): boolean;
  /** Error message for a refused page. {product} is the product name. */
  readonly refusal: string;
  /**
   * Tests for the one page that may send the request. Other pages get the declared fallback instead
   * of an error.
   */
  readonly belongsTo?: (address: string) => boolean;
}

const mainWindow: SenderTest = {
  passes: (context, sender) => sender.mainFrame && isMainWindowPage(context, sender),
  refusal: 'This action is only available from the main {product} window.',
};

/** Only the app loads this page, and only in the menu's view. */
const windowsMenuPage: SenderTest = {
  passes: (_context, sender) => sender.mainFrame && isWindowsMenuPage(sender.address),
  refusal: 'This action is only available from the Windows application menu.',
};

/** Tests for the sender rules that page requests declare. */
const SENDER_TESTS: Readonly<Record<PageSenderRule, SenderTest>> = {
  'main-window': mainWindow,
  'shown-page': { ...mainWindow, passes: isShown },
  'main-window-any-frame': {
    passes: isMainWindowPage,
    refusal: 'Harness restart is only available from the {product} window.',
  },
  'own-page': {
    passes: (_context, sender) => sender.mainFrame && isTrustedAppUrl(sender.address),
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
    passes: (context, sender) =>
      mainWindow.passes(context, sender) && isRunningHarness(context.harness, sender.address),
    refusal: 'desktop browser: rejected IPC from a non-product document',
  },
  'windows-menu-page': windowsMenuPage,
  menu: {
    passes: (context, sender) =>
      mainWindow.passes(context, sender) || windowsMenuPage.passes(context, sender),
    refusal: 'This action is only available from the {product} window.',
  },
  'splash-page': { ...mainWindow, belongsTo: isSplashPage },
  'login-page': { ...mainWindow, belongsTo: isLoginPage },
  'web-import-page': { ...mainWindow, belongsTo: isWebImportPage },
};

/**
 * Returns true if the sender is the main window's page and shows the running harness or one of the
 * app's own pages.
 */
function isMainWindowPage(context: SenderContext, sender: PageSender): boolean {
  const { address } = sender.page;
  return (
    isShown(context, sender) &&
    (address.startsWith('file:') || isRunningHarness(context.harness, address))
  );
}

function isShown(context: SenderContext, { page }: PageSender): boolean {
  return context.window.current?.page === page;
}

/**
 * Creates the registry of page requests. It refuses requests of wrong senders before any handler
 * runs.
 */
export function createPageRequestRegistry(
  { platform, environment }: Pick<CoreServices, 'platform' | 'environment'>,
  context: SenderContext,
): PageRequestRegistry {
  return Object.freeze<PageRequestRegistry>({
    handle(declaration, handler) {
      const test = SENDER_TESTS[declaration.sender];
      platform.pageRequests.handle(declaration.channel, (sender, values) => {
        if (!test.passes(context, sender)) {
          const product = environment.identity.productName;
          throw new Error(fillIn(test.refusal, { product }));
        }
        if (test.belongsTo && !test.belongsTo(sender.address)) return declaration.fallback;
        return handler(values, sender);
      });
    },
  });
}
