/** The browser's element for an embedded view. TypeScript has no types for it yet. */
export interface ControlledFrame extends HTMLElement {
  src: string;
  readonly request: {
    createWebRequestInterceptor(options: InterceptorOptions): EventTarget;
  };
  setZoom(factor: number): Promise<void>;
  reload(): void;
}

interface InterceptorOptions {
  readonly urlPatterns: readonly string[];
  readonly resourceTypes?: readonly string[];
  readonly blocking: boolean;
  readonly includeHeaders?: 'all';
}

/** A request of a view, before it is sent or when its response begins. */
export interface InterceptedRequest extends Event {
  readonly request: { readonly url: string; readonly type: string; readonly headers: Headers };
  readonly response: { readonly headers: Headers } | null;
  setRequestHeaders(headers: Headers): void;
  setResponseHeaders(headers: Headers): void;
}

type RequestListeners = Readonly<
  Partial<
    Record<
      'beforerequest' | 'beforesendheaders' | 'headersreceived' | 'authrequired',
      (event: InterceptedRequest) => void
    >
  >
>;

const removals = new WeakMap<ControlledFrame, (() => void)[]>();

/** Calls the listeners for the view's requests until `stopIntercepting` is called. */
export function interceptRequests(
  element: ControlledFrame,
  options: InterceptorOptions,
  listeners: RequestListeners,
): void {
  const interceptor = element.request.createWebRequestInterceptor(options);
  const removeListeners = Object.entries(listeners).map(([name, listener]) => {
    const onEvent = (event: Event) => listener(event as InterceptedRequest);
    interceptor.addEventListener(name, onEvent);
    return () => interceptor.removeEventListener(name, onEvent);
  });
  removals.set(element, [...(removals.get(element) ?? []), ...removeListeners]);
}

/**
 * Call when the view is closed. The browser keeps a removed element for as long as it has such
 * listeners.
 */
export function stopIntercepting(element: ControlledFrame): void {
  for (const remove of removals.get(element) ?? []) remove();
  removals.delete(element);
}
