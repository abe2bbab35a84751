import type { GraphicsLevel } from '../../platform.ts';
import { OUTER_HOST, OWN_PAGE_HOST } from '../outer-server.ts';

export interface BrowserSwitchesOptions {
  readonly profileDirectory: string;
  readonly outerPort: number;
  readonly language?: string | undefined;
  readonly headless: boolean;
  /** True if the browser must be an X11 program, also on a Wayland desktop. */
  readonly usesX11: boolean;
  readonly graphicsLevel: () => GraphicsLevel;
  /** Keyring for the key of the browser's cookies. By default, the browser chooses. */
  readonly passwordStore: string | undefined;
  readonly extraArguments: readonly string[];
}

/** Command-line switches for each graphics level. */
const GRAPHICS_SWITCHES: Readonly<Record<GraphicsLevel, readonly string[]>> = {
  default: [],
  'sandbox-disabled': ['--disable-gpu-sandbox'],
  'gpu-disabled': ['--disable-gpu-sandbox', '--disable-gpu', '--disable-gpu-compositing'],
};

/**
 * Makes the browser an X11 program, also on Wayland desktops. As a Wayland program, it stops drawing
 * while its window is covered, so that the agent cannot click there. It could not place its window or
 * bring it to the front either.
 */
const X11_SWITCH = '--ozone-platform=x11';

/** Returns the browser's command line. */
export function browserSwitches(options: BrowserSwitchesOptions): readonly string[] {
  const { language, passwordStore } = options;
  const isRoot = process.getuid?.() === 0;
  return joinListSwitches([
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileDirectory}`,
    `--host-resolver-rules=${[OUTER_HOST, OWN_PAGE_HOST]
      .map((host) => `MAP ${host}:80 127.0.0.1:${options.outerPort}`)
      .join()}`,
    // Only isolated web apps may contain views. The two "additional" features report the window's
    // state and position, and the last one removes its frame. Google can turn features off
    // remotely, so those that are on by default are named, too.
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,DesktopPWAsAdditionalWindowingControls,DesktopPWAsAdditionalWindowingControlsOnMove,UnframedIwa',
    // Gives frames of other local servers a process of their own, so that they can be told from
    // their page. By default, all ports of this computer are one site.
    '--enable-features=OriginKeyedProcessesByDefault',
    // Otherwise a frame of another site could ask for a password in a dialog that looks like the
    // app's.
    '--enable-features=SuppressDifferentOriginSubframeJSDialogs',
    // WebRTC connections pass no filter. This keeps web pages from reaching this computer's
    // addresses with them, except through a host name that resolves to one.
    '--enable-features=LocalNetworkAccessChecksWebRTC:LocalNetworkAccessChecksWebRTCLoopbackOnly/true',
    // With this feature, a load that replaces another one of the same site could wait forever.
    '--disable-features=RenderDocument',
    // Shared workers, and the browser itself for these features, send requests that pass no filter
    // of the page.
    '--disable-features=WebPayments',
    '--disable-blink-features=SharedWorker,FedCm',
    // Otherwise, Google turns features on or off for some users of Chrome.
    '--disable-variations-seed-fetch',
    // On Windows, Chrome and Edge may replace their first process by one without the pipe.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-quic',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    // The agent also works in pages that are not visible.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // The language that pages request, and that of the browser's own texts.
    ...(language ? [`--accept-lang=${language}`, `--lang=${language}`] : []),
    // The browser's sandbox does not work for root. The second switch hides a warning about that.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...GRAPHICS_SWITCHES[options.graphicsLevel()],
    ...(passwordStore ? [`--password-store=${passwordStore}`] : []),
    ...(options.usesX11 ? [X11_SWITCH] : []),
    ...options.extraArguments,
  ]);
}

/**
 * Switches with a list. The browser only uses the last one of each kind, so they must be joined.
 */
const LIST_SWITCHES = ['--host-resolver-rules=', '--enable-features=', '--disable-features='];

function joinListSwitches(switches: readonly string[]): readonly string[] {
  const listOf = (text: string) => LIST_SWITCHES.find((name) => text.startsWith(name));
  const groups = Map.groupBy(switches, (text) => listOf(text) ?? text);
  return [...groups].map(([name, texts]) =>
    listOf(name) ? name + texts.map((text) => text.slice(name.length)).join() : name,
  );
}
