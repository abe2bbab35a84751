/**
 * A person on a service's sign-in page, who agrees unless the test says otherwise. Answers the page on
 * which the browser comes back to the app.
 */
export async function approveSignIn(
  signInPage: string | URL,
  decision: 'approve' | 'deny' = 'approve',
): Promise<Response> {
  const body = new URLSearchParams({ decision });
  const decided = await fetch(signInPage, { method: 'POST', body, redirect: 'manual' });
  return fetch(decided.headers.get('location') ?? '');
}
