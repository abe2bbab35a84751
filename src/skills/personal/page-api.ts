import { pageRequest } from '../../common/page-channel.ts';
import type {
  LocalSkill,
  LocalSkillImportResult,
  SkillPackageEntry,
  SkillPackageFile,
  SkillPackageResult,
} from './records.ts';

type Result<Value> = { readonly kind: 'ok'; readonly value: Value } | { readonly kind: 'failed' };

export const localSkillRequests = {
  list: pageRequest<[], Result<readonly LocalSkill[]>>('skills:local:list', 'main-window'),
  detail: pageRequest<[name: string], Result<string>>('skills:local:detail', 'main-window', 1),
  files: pageRequest<
    [name: string, path: string],
    SkillPackageResult<readonly SkillPackageEntry[]>
  >('skills:local:files', 'main-window', 2),
  read: pageRequest<[name: string, path: string], SkillPackageResult<SkillPackageFile>>(
    'skills:local:read',
    'main-window',
    2,
  ),
  importZip: pageRequest<[], LocalSkillImportResult>('skills:local:import-zip', 'main-window'),
} as const;
