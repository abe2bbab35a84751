import type { GuestPosition, RequestRule } from '../../platform.ts';
import type { NewView, ViewEvent, ViewOperations, ViewPosition } from '../outer-channel.ts';
import { type ControlledFrame, interceptRequests, stopIntercepting } from './controlled-frame.ts';
import { createCookieIsolation } from './cookie-isolation.ts';
import { sendOuterEvent } from './outer-event.ts';
import { downloadPdfFiles } from './pdf-files.ts';
import { createViewDialogs, type ViewDialogs } from './view-dialogs.ts';

interface PermissionRequest {
  readonly url?: string;
  readonly origin?: string;
  allow(): void;
  deny(): void;
}
interface ElementEvents {
  readonly newwindow: {
    readonly targetUrl: string;
    readonly window: { discard(): void };
  };
  readonly permissionrequest: {
    readonly permission: string;
    readonly request: PermissionRequest;
  };
}

interface OpenView {
  readonly element: ControlledFrame;
  /** Positions the view in the window, independent of the browser's zoom. */
  readonly box: HTMLElement;
  readonly operations: ViewOperations;
  readonly dialogs: ViewDialogs;
  /** Call when the browser has zoomed the window, because it then zooms each view, too. */
  restoreZoom(): void;
  /** Call once, before the view loads anything. */
  filter(script: (decideBy: (rule: RequestRule) => void) => void, facts: unknown): void;
}

const EVERY_REQUEST = ['*://*/*', 'ws://*/*', 'wss://*/*'];

const views = new Map<string, OpenView>();
/** The only view that the Tab key can reach while the agent has the keyboard. */
let viewOfAgent: ControlledFrame | undefined;

document.addEventListener('visibilitychange', () => {
  for (const { dialogs } of views.values()) dialogs.updatePosition();
});

/** Opens a view, and reports to the process what its page needs. */
export function openView({ id, partition, position, isUntrusted = false }: NewView): void {
  const element = document.createElement('controlledframe') as ControlledFrame;
  if (!('setZoom' in element)) throw new Error('This browser has no Controlled Frame.');
  element.setAttribute('partition', partition);
  // Only visible if the process makes the page's own background transparent.
  if (!isUntrusted) element.setAttribute('allowtransparency', '');
  const box = document.createElement('div');
  box.className = 'view';
  box.append(element);
  const report = (event: ViewEvent) => sendOuterEvent({ type: 'view', id, event });
  const answerPermission = handleRequests(element, report);
  const place = (position: ViewPosition) => {
    positionBox(box, position);
    updateTabOrder();
  };
  const dialogs = createViewDialogs(element, box, { isUntrusted, report });
  let zoom = 1;

  views.set(id, {
    element,
    box,
    dialogs,
    operations: {
      showDialog: dialogs.showDialog,
      closeDialog: dialogs.closeDialog,
      leavePage: dialogs.leavePage,
      place(position) {
        place(position);
        dialogs.updatePosition();
      },
      setZoom(factor) {
        zoom = factor;
        return element.setZoom(factor);
      },
      keepCookies: createCookieIsolation(element),
      focus(isForUser) {
        setTabOrder(isForUser ? undefined : element);
        if (dialogs.focus()) return 'dialog';
        // After a click on another view, the browser still considers this one focused.
        if (views.size > 1) element.blur();
        element.focus();
        return document.activeElement === element ? 'page' : 'none';
      },
      reload: () => element.reload(),
      answerPermission,
      catchUp() {},
      close() {
        dialogs.closeDialog();
        views.delete(id);
        box.remove();
        stopIntercepting(element);
      },
    },
    restoreZoom: () => void element.setZoom(zoom).catch(() => {}),
    filter(script, facts) {
      let rule: RequestRule = () => 'no rule';
      script((decide) => {
        rule = decide;
      });
      const options = { urlPatterns: EVERY_REQUEST, blocking: true };
      interceptRequests(element, options, {
        beforerequest(event) {
          const { url: address, type: resource } = event.request;
          const reason = applyRule(rule, { address, resource }, facts);
          if (reason === undefined) return;
          event.preventDefault();
          report({ type: 'refusal', address, resource, reason });
        },
        // Otherwise the browser asks the user for a name and a password, in a window of its own.
        authrequired: (event) => event.preventDefault(),
      });
      downloadPdfFiles(element);
    },
  });
  place(position);
  element.src = id;
  document.body.append(box);
}

/**
 * Call before the agent uses the keyboard in a view, and without a view when the user has the keyboard
 * again.
 */
export function setTabOrder(agentsView?: ControlledFrame): void {
  viewOfAgent = agentsView;
  updateTabOrder();
}

/**
 * Keeps the Tab key of the user out of invisible pages, and the agent's in its own page. In another
 * one, it would move the user's focus.
 */
function updateTabOrder(): void {
  for (const { element, box } of views.values()) {
    const isReachable = viewOfAgent ? element === viewOfAgent : box.dataset.layer !== 'behind';
    if (isReachable) element.removeAttribute('tabindex');
    else element.setAttribute('tabindex', '-1');
  }
  for (const button of document.querySelectorAll<HTMLElement>('.menu-button, .window-button'))
    button.tabIndex = viewOfAgent ? -1 : 0;
}

export function restoreZooms(): void {
  for (const view of views.values()) view.restoreZoom();
}

export function findView(id: string): OpenView {
  const view = views.get(id);
  if (view) return view;
  throw new Error('The view is closed.');
}

/**
 * Call when a view may have received the focus. While its dialog is open, the page in it does not
 * respond and would swallow every key.
 */
export function returnFocusToDialog(): void {
  for (const { element, dialogs } of views.values()) {
    if (element === document.activeElement) dialogs.focus();
  }
}

/** Returns the position of the page in the window. */
export function pageBounds(): DOMRect {
  const page = [...views.values()].find(({ box }) => box.dataset.layer === 'page');
  return page?.element.getBoundingClientRect() ?? new DOMRect();
}

function positionBox(box: HTMLElement, position: ViewPosition): void {
  box.dataset.layer = position.layer;
  const bounds = position.layer === 'page' ? undefined : position.bounds;
  Object.assign(box.style, {
    margin: bounds ? `${bounds.y}px 0 0 ${bounds.x}px` : '',
    width: bounds ? `${bounds.width}px` : '',
    height: bounds ? `${bounds.height}px` : '',
    clipPath: position.layer === 'in' ? clipPathOf(position) : '',
    pointerEvents: position.layer === 'in' && position.ignoresClicks ? 'none' : '',
  });
}

/** Returns a clip path for the visible parts. Clicks outside of them go to the page below. */
function clipPathOf({ bounds, visibleParts }: GuestPosition): string {
  const parts = visibleParts.map(
    ({ x, y, width, height }) => `M${x - bounds.x} ${y - bounds.y}h${width}v${height}h${-width}z`,
  );
  return `path("${parts.join('')}")`;
}

/** Returns the reason to block a request. An error in the rule blocks it, too. */
function applyRule(rule: RequestRule, ...question: Parameters<RequestRule>): string | undefined {
  try {
    return rule(...question);
  } catch (error) {
    return String(error);
  }
}

function handleRequests(
  element: ControlledFrame,
  report: (event: ViewEvent) => void,
): ViewOperations['answerPermission'] {
  const on = <Name extends keyof ElementEvents>(
    name: Name,
    listener: (event: Event & ElementEvents[Name]) => void,
  ) => element.addEventListener(name, (event) => listener(event as Event & ElementEvents[Name]));

  on('newwindow', (event) => {
    event.preventDefault();
    report({ type: 'new-window', address: event.targetUrl });
    event.window.discard();
  });

  const requests = new Map<number, PermissionRequest>();
  let questions = 0;
  on('permissionrequest', (event) => {
    event.preventDefault();
    const { permission, request } = event;
    questions += 1;
    requests.set(questions, request);
    const address = request.url ?? request.origin ?? '';
    report({ type: 'permission', question: questions, permission, address });
  });
  return (question, allowed) => {
    const request = requests.get(question);
    requests.delete(question);
    if (allowed) request?.allow();
    else request?.deny();
  };
}
