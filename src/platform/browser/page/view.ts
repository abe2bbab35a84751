import type { ShellOperations } from '../shell-channel.ts';
import { tell } from './tell-process.ts';

/** The browser's element for an embedded view; it has no types of its own yet. */
interface ControlledFrame extends HTMLElement {
  src: string;
  setZoom(factor: number): Promise<void>;
}
interface PermissionRequest {
  readonly url?: string;
  readonly origin?: string;
  allow(): void;
  deny(): void;
}
interface ViewEvents {
  readonly dialog: unknown;
  readonly newwindow: {
    readonly targetUrl: string;
    readonly window: { discard(): void };
  };
  readonly permissionrequest: {
    readonly permission: string;
    readonly request: PermissionRequest;
  };
  readonly zoomchange: { readonly newZoomFactor: number };
}

/** The view of the app's page. What the page asks of its surroundings, the process answers. */
export function createView(address: string): {
  readonly element: HTMLElement;
  readonly operations: Pick<ShellOperations, 'setZoom' | 'focusPage' | 'answerPermission'>;
} {
  const element = document.createElement('controlledframe') as ControlledFrame;
  element.setAttribute('partition', 'persist:main');
  element.src = address;
  const on = <Name extends keyof ViewEvents>(
    name: Name,
    listener: (event: Event & ViewEvents[Name]) => void,
  ) => element.addEventListener(name, (event) => listener(event as Event & ViewEvents[Name]));

  // Without this the element answers the page's dialogs by itself, and the process's answer is lost.
  on('dialog', (event) => event.preventDefault());
  on('newwindow', (event) => {
    event.preventDefault();
    tell({ type: 'new-window', address: event.targetUrl });
    event.window.discard();
  });
  on('zoomchange', ({ newZoomFactor }) => tell({ type: 'zoom', factor: newZoomFactor }));

  const requests = new Map<number, PermissionRequest>();
  let questions = 0;
  on('permissionrequest', (event) => {
    event.preventDefault();
    const { permission, request } = event;
    questions += 1;
    requests.set(questions, request);
    const asking = request.url ?? request.origin ?? '';
    tell({ type: 'permission', question: questions, permission, address: asking });
  });

  return {
    element,
    operations: {
      setZoom: (factor) => element.setZoom(factor),
      focusPage: () => element.focus(),
      answerPermission(question, allowed) {
        const request = requests.get(question);
        requests.delete(question);
        if (allowed) request?.allow();
        else request?.deny();
      },
    },
  };
}
