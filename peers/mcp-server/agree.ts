/**
 * A person who agrees on a service's sign-in page. Answers the page on which the browser comes back to
 * the app.
 */
export async function agree(signInPage: string | URL): Promise<Response> {
  const body = new URLSearchParams({ decision: 'approve' });
  const approved = await fetch(signInPage, { method: 'POST', body, redirect: 'manual' });
  return fetch(approved.headers.get('location') ?? '');
}
