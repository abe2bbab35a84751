import { toWorkspaceAssistantId } from '../assistants/records.ts';
import { lostCreate } from './lost-create.ts';
import type { StageFailure } from './records.ts';
import type { UploadMemory, UploadRun, UploadRunOptions } from './run.ts';
import { type MaterialToSend, sendMaterials } from './send-materials.ts';
import { materialKey } from './source-record.ts';
import type { AssistantMaterial } from './write-client.ts';

/** What the materials became in Team Space. */
export interface CopiedMaterials {
  readonly materials: readonly AssistantMaterial[];
  /** Of those that this run has copied, by their keys. */
  readonly nodes: ReadonlyMap<string, string>;
}

export async function copyMaterials(
  options: UploadRunOptions & Pick<UploadMemory, 'foldersOf'>,
  run: UploadRun,
): Promise<CopiedMaterials | StageFailure> {
  const { links } = options;
  const { plan, record, facts, tell, isStillSignedIn } = run;
  const nodes = new Map<string, string>();
  const { assistantId, workspace: slug } = plan;
  const toSend: MaterialToSend[] = [];
  for (const material of record.materials) {
    if (material.source === 'team-space') continue;
    const survey = facts.surveys.get(materialKey(material));
    if (survey?.kind !== 'files') return { reason: 'blocked' };
    toSend.push({ material, name: survey.name, files: survey.files });
  }

  const total = toSend.reduce((sum, { files }) => sum + files.length, 0);
  let done = 0;
  tell('materials', done, total);
  if (toSend.length > 0) {
    let link = run.link;
    const inUse = await materialsInUse(options, run);
    const ownFolders = options.foldersOf(assistantId);
    for (const id of inUse?.own ?? []) ownFolders.add(id);
    const failure = await sendMaterials(toSend, {
      spaces: options.materials,
      assistantName: record.name,
      link,
      ownFolders,
      others: inUse?.others,
      isStillSignedIn,
      onFileSent: () => tell('materials', ++done, total),
      async onSent(key, nodeId) {
        nodes.set(key, nodeId);
        // A later failure loses nothing of what is there already.
        if (!link) return;
        link = { ...link, materials: new Map(link.materials).set(key, nodeId) };
        await links.put(slug, assistantId, link);
      },
    });
    if (failure) return failure;
  }

  const materials: AssistantMaterial[] = [];
  for (const material of record.materials) {
    const { source, kind, ref, purpose } = material;
    const nodeId = source === 'team-space' ? ref : nodes.get(materialKey(material));
    if (nodeId === undefined) return { reason: 'blocked' };
    materials.push({ kind, nodeId, purpose });
  }
  tell('materials', total, total);
  return { materials, nodes };
}

interface MaterialsInUse {
  readonly own: readonly string[];
  readonly others: ReadonlySet<string>;
}

/**
 * What this assistant, and all others, have in Team Space. Nothing when the list of the workspace's
 * assistants cannot be had now.
 */
async function materialsInUse(
  options: UploadRunOptions,
  run: UploadRun,
): Promise<MaterialsInUse | undefined> {
  const { links, refreshWorkspace, readWorkspaceAssistants } = options;
  const { plan, link } = run;
  const refreshed = await refreshWorkspace();
  const read = await readWorkspaceAssistants();
  if (refreshed.kind !== 'updated' || read.kind !== 'present') return undefined;
  // The one that nobody has heard of has this one's materials, too: they are not to be sent again.
  const lost = await lostCreate(options, run);
  const ids = [link?.workspaceAssistantId, lost.kind === 'found' ? lost.target.id : undefined]
    .filter((id) => id !== undefined)
    .map(toWorkspaceAssistantId);
  const refsOf = (isOwn: boolean) =>
    read.cache.assistants
      .filter(({ id }) => ids.includes(id) === isOwn)
      .flatMap(({ materials }) => materials.map(({ ref }) => ref));
  const here = await links.others(plan.workspace, plan.assistantId);
  const recorded = here.flatMap(({ materials }) => [...materials.values()]);
  return { own: refsOf(true), others: new Set([...recorded, ...refsOf(false)]) };
}
