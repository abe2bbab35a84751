import { requiredId, requiredText } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import type { SkillMarketClient } from './client.ts';
import { installMarketSkill, type SkillInstallServices } from './install.ts';
import type { PlivexManagedSkillStore } from './managed-store.ts';
import { skillMarketRequests } from './page-api.ts';
import type { SkillMarketQuery } from './records.ts';
import type { WorkspaceSkillInstaller } from './workspace-skills.ts';

const MAX_ASSISTANT_ID_LENGTH = 128;

/** Registers the page requests for the skill market and its installed skills. */
export function registerSkillMarketIpcHandlers(
  options: SkillInstallServices & {
    readonly requests: PageRequestRegistry;
    readonly client: SkillMarketClient;
    readonly store: PlivexManagedSkillStore;
  },
): void {
  const { requests, client, store } = options;
  requests.handle(skillMarketRequests.list, ([query]) => client.list(parseQuery(query)));
  requests.handle(skillMarketRequests.detail, ([skillId]) => client.detail(skillIdOf(skillId)));
  requests.handle(skillMarketRequests.requestDownload, ([skillId, contentHash]) =>
    client.requestDownload(skillIdOf(skillId), contentHashOf(contentHash)),
  );
  requests.handle(skillMarketRequests.install, ([skillId, contentHash]) =>
    installMarketSkill(options, skillIdOf(skillId), contentHashOf(contentHash)),
  );
  requests.handle(skillMarketRequests.installed, async () => {
    try {
      return { kind: 'ok', value: await store.list() } as const;
    } catch {
      return { kind: 'local-failed' } as const;
    }
  });
  requests.handle(skillMarketRequests.uninstall, async ([skillId]) => {
    try {
      const removed = await store.uninstall(skillIdOf(skillId));
      return { kind: 'ok', value: { removed } } as const;
    } catch {
      return { kind: 'uninstall-failed' } as const;
    }
  });
}

/** Registers the page request that installs the skills of a workspace assistant. */
export function registerWorkspaceSkillIpcHandler(
  requests: PageRequestRegistry,
  installer: WorkspaceSkillInstaller,
): void {
  requests.handle(skillMarketRequests.ensureWorkspaceSkills, ([value]) => {
    const isId =
      isText(value) && value.startsWith('ws:') && value.length <= MAX_ASSISTANT_ID_LENGTH;
    if (!isId) throw new Error('A workspace assistant id is required.');
    return installer.ensure(value);
  });
}

const skillIdOf = (value: unknown) => requiredId(value, 'Skill id');
const contentHashOf = (value: unknown) => requiredText(value, 'Content hash');

/** Ignores invalid fields. */
function parseQuery(value: unknown): SkillMarketQuery {
  if (value === undefined) return {};
  if (!isRecord(value)) throw new Error('Market query must be an object.');
  const text = (field: unknown) => (isText(field) ? field : undefined);
  return {
    q: text(value.q),
    category: text(value.category),
    cursor: text(value.cursor),
    limit: isFiniteNumber(value.limit) ? value.limit : undefined,
  };
}
