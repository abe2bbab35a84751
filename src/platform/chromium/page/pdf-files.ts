import type { ControlledFrame } from './controlled-frame.ts';
import type { HeadersEvent } from './cookie-isolation.ts';

/** The browser's own viewer has no place in a view, and would leave it empty and dark. */
export function loadPdfAsFile(element: ControlledFrame): void {
  const interceptor = element.request.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['main-frame', 'sub-frame'],
    blocking: true,
    includeHeaders: 'all',
  });
  interceptor.addEventListener('headersreceived', (event) => {
    const answered = event as HeadersEvent;
    const headers = new Headers(answered.response?.headers);
    if (!/^application\/pdf\b/i.test(headers.get('content-type') ?? '')) return;
    headers.set('content-disposition', 'attachment');
    answered.setResponseHeaders(headers);
  });
}
