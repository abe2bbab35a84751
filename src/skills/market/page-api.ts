import { pageRequest } from '../../common/page-channel.ts';
import type {
  DownloadGrant,
  EnsureSkillsResult,
  ManagedSkillRecord,
  MarketResult,
  SkillInstallResult,
  SkillMarketDetail,
  SkillMarketPage,
  SkillMarketQuery,
} from './records.ts';

export const skillMarketRequests = {
  list: pageRequest<[query?: SkillMarketQuery], MarketResult<SkillMarketPage>>(
    'skills:market:list',
    'main-window',
    1,
  ),
  detail: pageRequest<[skillId: string], MarketResult<SkillMarketDetail>>(
    'skills:market:detail',
    'main-window',
    1,
  ),
  requestDownload: pageRequest<[skillId: string, contentHash: string], MarketResult<DownloadGrant>>(
    'skills:market:request-download',
    'main-window',
    2,
  ),
  install: pageRequest<[skillId: string, contentHash: string], SkillInstallResult>(
    'skills:market:install',
    'main-window',
    2,
  ),
  installed: pageRequest<
    [],
    | { readonly kind: 'ok'; readonly value: readonly ManagedSkillRecord[] }
    | { readonly kind: 'local-failed' }
  >('skills:market:installed', 'main-window'),
  uninstall: pageRequest<
    [skillId: string],
    | { readonly kind: 'ok'; readonly value: { readonly removed: boolean } }
    | { readonly kind: 'uninstall-failed' }
  >('skills:market:uninstall', 'main-window', 1),
  ensureWorkspaceSkills: pageRequest<[assistantId: string], EnsureSkillsResult>(
    'skills:market:ensure-workspace-skills',
    'main-window',
    1,
  ),
} as const;
