/** Whether the app server counts the account to a workspace. */
export type WorkspaceCheck =
  | { readonly kind: 'ok'; readonly slug: string; readonly name: string }
  | { readonly kind: 'not-invited' }
  | { readonly kind: 'profile-required' }
  /** The server refused the access token. */
  | { readonly kind: 'unauthorized' }
  /** The server answered in a form that this version does not understand. */
  | { readonly kind: 'refused'; readonly message: string }
  /** No usable answer: the server is unreachable, slow or broken. */
  | { readonly kind: 'failed'; readonly message: string };
