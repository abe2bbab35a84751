import { toWorkspaceAssistantId } from '../assistants/records.ts';
import type { SentVersion } from './links.ts';
import type { StageFailure } from './records.ts';
import type { AssistantUploadRun, UploadRunOptions } from './run.ts';
import { type MaterialToSend, sendMaterials } from './send-materials.ts';
import { materialKey } from './source-record.ts';
import type { AssistantMaterial } from './write-client.ts';

/** The materials after they were copied to Team Space. */
export interface CopiedMaterials {
  readonly materials: readonly AssistantMaterial[];
  /** Ids of the materials that this run has copied, by their keys. */
  readonly nodes: ReadonlyMap<string, string>;
}

/** Copies the materials that are not in Team Space yet. */
export async function copyMaterials(
  options: UploadRunOptions,
  run: AssistantUploadRun,
): Promise<CopiedMaterials | StageFailure> {
  const { links } = options;
  const { plan, record, facts, reportProgress, isStillSignedIn } = run;
  const nodes = new Map<string, string>();
  const { assistantId, workspace: slug } = plan;
  const teamMaterials = record.materials.filter(({ source }) => source === 'team-space');
  const toSend: MaterialToSend[] = [];
  for (const material of record.materials) {
    if (material.source === 'team-space') continue;
    const survey = facts.surveys.get(materialKey(material));
    if (survey?.kind !== 'files') return { reason: 'blocked' };
    toSend.push({ material, name: survey.name, files: survey.files });
  }

  const total = toSend.reduce((sum, { files }) => sum + files.length, 0);
  let done = 0;
  reportProgress('materials', done, total);
  if (toSend.length > 0) {
    if (!facts.teamSpace) return { reason: 'blocked' };
    const materialsOfOthers = await findMaterialsOfOthers(options, run);
    if (!materialsOfOthers) return { reason: isStillSignedIn() ? 'offline' : 'signed-out' };
    const confirmed = new Map<string, SentVersion>();
    const failure = await sendMaterials(toSend, {
      spaces: options.materials,
      assistantName: record.name,
      earlierNodes: await links.materials(slug, assistantId),
      materialsOfOthers,
      sentFiles: await links.sentFiles(slug),
      confirmedTree: facts.teamSpace.tree,
      teamMaterials: new Set(teamMaterials.map(({ ref }) => ref)),
      isStillSignedIn,
      // Saved before the response, which may be lost. A colleague can then change the file before
      // the next upload, which must not overwrite the change.
      onSending: (nodeId, version) =>
        links.putSentFiles(slug, new Map([...confirmed, [nodeId, version]])),
      onFileSent(nodeId, sha256) {
        if (sha256) confirmed.set(nodeId, { sha256 });
        reportProgress('materials', ++done, total);
      },
      // Saved at once, so that a later failure does not lose it.
      async onPlaced(key, nodeId) {
        nodes.set(key, nodeId);
        await links.putMaterial(slug, assistantId, key, nodeId);
      },
    });
    await links.putSentFiles(slug, confirmed);
    if (failure) return failure;
  }

  const materials: AssistantMaterial[] = [];
  for (const material of record.materials) {
    const { source, kind, ref, purpose } = material;
    const nodeId = source === 'team-space' ? ref : nodes.get(materialKey(material));
    if (nodeId === undefined) return { reason: 'blocked' };
    // The user may have picked a file in Team Space that an upload has put there. Colleagues' apps
    // drop an assistant that lists a file twice.
    if (materials.some((other) => other.nodeId === nodeId)) continue;
    materials.push({ kind, nodeId, purpose });
  }
  reportProgress('materials', total, total);
  return { materials, nodes };
}

/** Returns the materials of all other assistants, or undefined if the list cannot be loaded now. */
async function findMaterialsOfOthers(
  { links, refreshWorkspace, readWorkspaceAssistants }: UploadRunOptions,
  { plan: { workspace: slug, assistantId }, link }: AssistantUploadRun,
): Promise<ReadonlySet<string> | undefined> {
  const refreshed = await refreshWorkspace();
  const read = await readWorkspaceAssistants();
  if (refreshed.kind !== 'updated' || read.kind !== 'present') return undefined;
  const own = link && toWorkspaceAssistantId(link.workspaceAssistantId);
  const pending = await links.pendingCreate(slug, assistantId);
  const existing = pending?.existingIds?.map(toWorkspaceAssistantId);
  /** If the response to a create was lost, the assistant is among those that have come since. */
  const isOwn = (id: string) => id === own || existing?.includes(id) === false;
  const shared = read.cache.assistants.filter(({ id }) => !isOwn(id));
  const local = await links.linksOfOthers(slug, assistantId);
  return new Set([
    ...local.flatMap(({ materials }) => [...materials.values()]),
    ...shared.flatMap(({ materials }) => materials.map(({ ref }) => ref)),
  ]);
}
