import { pageRequest } from '../../common/page-channel.ts';
import type { CurrentWorkspaceResult, RevealResult } from './records.ts';

export const currentWorkspaceRequests = {
  read: pageRequest<[request: { readonly workspaceId: string }], CurrentWorkspaceResult>(
    'current-workspace:read',
    'main-window',
    1,
  ),
  reveal: pageRequest<
    [request: { readonly workspaceId: string; readonly path: string }],
    RevealResult
  >('current-workspace:reveal', 'main-window', 1),
} as const;
