/**
 * Approves or denies a sign-in as a user on the service's page. Returns the page to which the
 * browser is redirected, which is the app's.
 */
export async function approveSignIn(
  signInPage: string | URL,
  decision: 'approve' | 'deny' = 'approve',
): Promise<Response> {
  const body = new URLSearchParams({ decision });
  const decided = await fetch(signInPage, { method: 'POST', body, redirect: 'manual' });
  return fetch(decided.headers.get('location') ?? '');
}
