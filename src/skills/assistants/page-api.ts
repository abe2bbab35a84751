import { pagePush } from '../../common/page-channel.ts';

export type WorkspaceAssistantsChange =
  /** The list of workspace assistants has changed. */
  | { readonly kind: 'list' }
  /** Skills that workspace assistants need have been installed. */
  | { readonly kind: 'skills'; readonly names: readonly string[] };

export const workspaceAssistantsChanged =
  pagePush<[change: WorkspaceAssistantsChange]>('assistants:changed');
