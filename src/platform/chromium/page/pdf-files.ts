import { type ControlledFrame, interceptRequests } from './controlled-frame.ts';

/**
 * Makes the view download PDF files. The browser's PDF viewer does not work in a view, which would
 * stay empty.
 */
export function downloadPdfFiles(element: ControlledFrame): void {
  const options = {
    urlPatterns: ['*://*/*'],
    resourceTypes: ['main-frame', 'sub-frame'],
    blocking: true,
    includeHeaders: 'all',
  } as const;
  interceptRequests(element, options, {
    headersreceived(event) {
      const headers = new Headers(event.response?.headers);
      if (!/^application\/pdf\b/i.test(headers.get('content-type') ?? '')) return;
      headers.set('content-disposition', 'attachment');
      event.setResponseHeaders(headers);
    },
  });
}
