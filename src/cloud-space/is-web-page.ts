/**
 * Returns true for a web page, with which a company's web filter or a hotel's network may respond in
 * place of the server. The server itself sends pages only as files, which have a disposition, and
 * its own proxy only after an error (5xx).
 */
export function isWebPage({ status, headers }: Response): boolean {
  const isHtml = /^text\/html\b/i.test(headers.get('content-type') ?? '');
  return isHtml && status < 500 && !headers.has('content-disposition');
}
