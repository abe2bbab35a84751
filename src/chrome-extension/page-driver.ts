import { describeError } from '../common/errors.ts';
import { parseJsonObject } from '../common/records.ts';
import { withTimeout } from '../common/with-timeout.ts';
import type { AppConnection } from './app-connection.ts';
import { ARRIVAL_TIMEOUT_MS, CONTENT_SCRIPT } from './content-script-messages.ts';
import { Refusal } from './refusal.ts';
import { assertSiteAllowed } from './site-guard.ts';
import type { SiteSettings } from './site-settings.ts';
import { tabPosition } from './tab-position.ts';

/** Sends the app's DevTools commands to pages, through Chrome's debugger API. */
export interface PageDriver {
  attach(target: { readonly tabId: number }): Promise<void>;
  detach(target: { readonly tabId: number }): Promise<void>;
  send(command: {
    readonly tabId: number;
    readonly method: string;
    readonly params?: Record<string, unknown>;
  }): Promise<unknown>;
  /** Detaches from all tabs, so that Chrome's debugging bar disappears. */
  detachAll(): Promise<void>;
  /**
   * Call when the user has used the page. The focus may have moved, so the agent cannot type before
   * it clicks.
   */
  noteUserInput(tabId: number): void;
  /**
   * Returns true if the agent has used mouse or keyboard so recently that it may have caused an
   * event.
   */
  hasActedRecently(): boolean;
}

export interface PageDriverOptions {
  readonly tell: AppConnection['tell'];
  /** Called before a click of the agent that brings Chrome to the front. */
  readonly expectArrival: (tabId: number) => Promise<void>;
  readonly settings: () => Promise<SiteSettings>;
}

const PROTOCOL_VERSION = '1.3';
const RECENT_MS = 2000;
const FRAMES_MS = 5000;
/**
 * Timeout for loading a discarded tab, shorter than the app's timeout for a command. The part that
 * has loaded by then can be read.
 */
const WAKE_MS = 10_000;
/** Drops all keys until the content script of a new page can decide which ones are the agent's. */
const HOLD_KEYS = `{
  const hold = (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', hold, true);
  setTimeout(() => removeEventListener('keydown', hold, true), 300);
}`;
const LEAVING =
  'the tab is opening another page, so this action was not finished. Call read_page, then decide again.';
const FRAME_SILENT =
  'a frame on the page is not responding, so nothing more was typed. Look at the page to see what was typed, then type only the rest.';

export function createPageDriver({ tell, expectArrival, settings }: PageDriverOptions): PageDriver {
  let actedAt = -RECENT_MS;
  const usedByUser = new Set<number>();

  chrome.debugger.onEvent.addListener(({ tabId }, method, params) => {
    if (tabId === undefined) return;
    tell('debugger.event', { tabId, method, params });
    // Chrome shows a page's dialog in front of all windows. Afterwards, the page has the keyboard
    // focus.
    if (method === 'Page.javascriptDialogOpening') void expectArrival(tabId);
  });
  chrome.debugger.onDetach.addListener(({ tabId }, reason) => {
    if (tabId === undefined) return;
    restorePageFunctions(tabId);
    tell('debugger.detached', { tabId, reason });
  });

  chrome.webNavigation.onCommitted.addListener(({ tabId, frameId }) => {
    if (frameId === 0) usedByUser.delete(tabId);
  });

  async function detach({ tabId }: { readonly tabId: number }): Promise<void> {
    await chrome.debugger.detach({ tabId });
    restorePageFunctions(tabId);
  }

  return Object.freeze<PageDriver>({
    async attach({ tabId }) {
      // Detach a debugger that was attached before Chrome suspended this worker, because it would
      // block the new one. Debuggers of other extensions are not affected.
      await detach({ tabId }).catch(() => {});
      await loadDiscardedTab(tabId);
      await chrome.debugger.attach({ tabId }, PROTOCOL_VERSION);
    },
    detach,
    async send({ tabId, method, params = {} }) {
      const held = await settings();
      if (held.rules.length > 0) {
        const { url = '', pendingUrl } = await chrome.tabs.get(tabId);
        try {
          assertSiteAllowed(held, url, method, params);
        } catch (error) {
          // The rules for the current page say nothing about the page that the tab is about to
          // open.
          throw pendingUrl === undefined ? error : new Refusal('page-leaving', LEAVING);
        }
      }
      if (isTyping(method, params)) {
        const focused = await focusKinds(tabId, params.key);
        if (focused.includes('secret')) throw new Refusal('password-field');
        // Chrome inserts text at the caret, which stays in a field when a button takes the focus.
        if (method === 'Input.insertText' && focused.includes('other')) {
          throw new Refusal('no-text-field');
        }
        if (usedByUser.has(tabId)) throw new Refusal('persons-focus');
      }
      if (params.type === 'mousePressed') {
        usedByUser.delete(tabId);
        // A click into the active tab of a window gives the page the keyboard, even if another
        // program or the address bar has it.
        if ((await tabPosition(tabId)) !== 'behind') {
          holdKeysInNewDocuments(tabId).catch(() => {});
          await expectArrival(tabId);
        }
      }
      const acts = method.startsWith('Input.');
      if (acts) actedAt = performance.now();
      try {
        return await chrome.debugger.sendCommand({ tabId }, method, params);
      } catch (error) {
        // Chrome wraps the error messages of pages in JSON.
        const message = parseJsonObject(describeError(error))?.message;
        throw message === undefined ? error : new Error(String(message));
      } finally {
        if (acts) actedAt = performance.now();
      }
    },
    async detachAll() {
      // Includes tabs that a crashed worker has left attached.
      for (const { tabId } of await chrome.debugger.getTargets()) {
        if (tabId !== undefined) detach({ tabId }).catch(() => {});
      }
    },
    noteUserInput: (tabId) => void usedByUser.add(tabId),
    hasActedRecently: () => performance.now() - actedAt < RECENT_MS,
  });
}

/** Loads a tab that Chrome has discarded. Until then, its page does not respond. */
async function loadDiscardedTab(tabId: number): Promise<void> {
  const { status, windowId } = await chrome.tabs.get(tabId);
  if (status !== 'unloaded') return;
  const loaded = new Promise<void>((done) => {
    const hear = (id: number, { status }: { readonly status?: string }) => {
      if (id === tabId && status === 'complete') finish();
    };
    const finish = () => {
      chrome.tabs.onUpdated.removeListener(hear);
      done();
    };
    chrome.tabs.onUpdated.addListener(hear);
    setTimeout(finish, WAKE_MS);
  });
  await chrome.tabs.reload(tabId);
  // A page that was never visible has no size and takes no clicks, so the tab is shown for a
  // moment.
  const [front] = await chrome.tabs.query({ active: true, windowId });
  await chrome.tabs.update(tabId, { active: true });
  if (front?.id !== undefined) await chrome.tabs.update(front.id, { active: true });
  await loaded;
}

/**
 * Gives the user's page its own `print` and `open` back, which were replaced while the agent worked
 * there.
 */
function restorePageFunctions(tabId: number): void {
  const func = () => {
    window.print = Object(print).own ?? print;
    window.open = Object(open).own ?? open;
  };
  const target = { tabId, allFrames: true };
  const script = { target, world: 'MAIN', injectImmediately: true, func } as const;
  chrome.scripting.executeScript(script).catch(() => {});
}

/** The click may lead to another page, which lacks the content script for a moment. */
async function holdKeysInNewDocuments(tabId: number): Promise<void> {
  const script = { source: HOLD_KEYS, worldName: 'orvane' };
  const added = await chrome.debugger.sendCommand(
    { tabId },
    'Page.addScriptToEvaluateOnNewDocument',
    script,
  );
  await new Promise((done) => setTimeout(done, ARRIVAL_TIMEOUT_MS));
  const { identifier } = Object(added);
  const remove = 'Page.removeScriptToEvaluateOnNewDocument';
  await chrome.debugger.sendCommand({ tabId }, remove, { identifier });
}

function isTyping(method: string, { type }: Readonly<Record<string, unknown>>): boolean {
  if (method === 'Input.dispatchKeyEvent') return type !== 'keyUp';
  return method === 'Input.insertText';
}

/**
 * Returns the kind of the focused element in the tab, and in each of its frames if a frame has the
 * focus. The app itself cannot look into frames of other sites. Also tells the content scripts
 * which key the agent is about to press.
 */
async function focusKinds(tabId: number, agentKey: unknown): Promise<readonly unknown[]> {
  const ask = async (allFrames: boolean) => {
    // A new frame may lack the content script.
    const place = { target: { tabId, allFrames }, injectImmediately: true };
    await chrome.scripting.executeScript({ ...place, files: [CONTENT_SCRIPT] });
    const func = (key: string) => globalThis.orvaneInPage?.(key);
    const args: [string] = [String(agentKey)];
    return (await chrome.scripting.executeScript({ ...place, func, args })).map(
      ({ result }) => result,
    );
  };
  // Chrome allows no scripts in some pages.
  const focused: readonly unknown[] = await ask(false).catch(() => []);
  if (!focused.includes('frame')) return focused;
  // A single frame that hangs delays the results of all others.
  const exceeded = () => new Refusal('frame-silent', FRAME_SILENT);
  return withTimeout({ milliseconds: FRAMES_MS, exceeded }, () => ask(true));
}
