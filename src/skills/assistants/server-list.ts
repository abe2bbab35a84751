import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, isText, parseJson } from '../../common/records.ts';
import {
  type AssistantFault,
  checkWorkspaceAssistant,
  type DropReason,
  isOneLineText,
  isPlivexId,
  MAX_ASSISTANTS,
  MAX_CONNECTOR_NAME_LENGTH,
  MAX_VERSION_LENGTH,
  toWorkspaceAssistantId,
  type WorkspaceAssistant,
} from './records.ts';

interface FetchedAssistants {
  readonly kind: 'ok';
  readonly assistants: readonly WorkspaceAssistant[];
  /** The assistants that are left out, by their ids. */
  readonly dropped: ReadonlyMap<string, DropReason>;
  /** True if the user may upload assistants to the workspace. */
  readonly canUpload: boolean;
}

export type DeskAssistantsResult =
  FetchedAssistants | { readonly kind: 'forbidden' | 'unavailable'; readonly message: string };

/** Called for each entry that is left out, with the reason for the log. */
export type OnSkippedEntry = (index: number, reason: string) => void;

const DESK_ASSISTANTS_PATH = ['desk', 'assistants'];
const TIMEOUT_MS = 15_000;

/** Fetches the workspace's assistants. Never rejects. */
export async function fetchDeskAssistants(
  access: AppServerAccess,
  options: { readonly slug: string; readonly signal: AbortSignal; readonly logger: Log },
): Promise<DeskAssistantsResult> {
  const { slug, signal, logger } = options;
  const response = await askAppServer(access, {
    path: DESK_ASSISTANTS_PATH,
    workspaceSlug: slug,
    timeoutMs: TIMEOUT_MS,
    signal,
    renewsToken: false,
  });
  if (response.kind === 'signed-out') return unavailable('The user has left the workspace');
  if (response.kind !== 'answered') {
    return unavailable(
      response.kind === 'timeout'
        ? `The workspace assistants did not answer within ${TIMEOUT_MS} ms`
        : `Could not reach the workspace assistants: ${describeError(response.cause)}`,
    );
  }
  const { status, ok } = response;
  if (status === 403) {
    const message = 'The workspace assistants answered 403 (not a member of this workspace)';
    return { kind: 'forbidden', message };
  }
  if (!ok) {
    return unavailable(`The workspace assistants answered ${status}`);
  }
  const json = parseJson(response.text);
  if (!json) return unavailable('The workspace assistants answered with a non-JSON body');
  const list = parseDeskAssistants(json.value, (index, reason) =>
    logger(`workspace assistants: skipped entry ${index} (${reason})`),
  );
  if (!list) {
    return unavailable('The workspace assistants response carried no assistants array');
  }
  return { kind: 'ok', ...list, canUpload: Object(json.value).canUpload === true };
}

function unavailable(message: string): DeskAssistantsResult {
  return { kind: 'unavailable', message };
}

/** Returns the valid entries of a response, or undefined if it contains no list. */
function parseDeskAssistants(
  body: unknown,
  onSkipped: OnSkippedEntry,
): Pick<FetchedAssistants, 'assistants' | 'dropped'> | undefined {
  if (!isRecord(body) || !Array.isArray(body.assistants)) return undefined;
  const kept = new Map<string, WorkspaceAssistant>();
  const dropped = new Map<string, DropReason>();
  for (const [index, entry] of body.assistants.entries()) {
    const id = toWorkspaceAssistantId(String(Object(entry).id));
    if (kept.size === MAX_ASSISTANTS) {
      onSkipped(index, 'more assistants than Desk keeps');
      if (!kept.has(id)) dropped.set(id, 'too-many');
      continue;
    }
    const assistant = parseDeskAssistant(entry);
    if (isText(assistant)) {
      onSkipped(index, `invalid ${assistant}`);
      if (!kept.has(id)) dropped.set(id, assistant);
    } else if (kept.has(id)) {
      onSkipped(index, 'repeated id');
    } else {
      kept.set(id, assistant);
    }
  }
  return { assistants: [...kept.values()], dropped };
}

/** Accepts small mistakes, such as spaces around a name or a skill that is listed twice. */
function parseDeskAssistant(entry: unknown): WorkspaceAssistant | AssistantFault {
  if (!isRecord(entry)) return 'entry is not an object';
  const { id, connectorIds, contentUpdatedAt } = entry;
  if (!isPlivexId(id)) return 'id';
  const skills = withoutRepeats(entry.skills ?? [], 'name');
  const materials = withoutRepeats(entry.materials ?? [], 'nodeId');
  // The server does not send the time of creation, so this is used for both.
  const updatedAt = isText(entry.updatedAt) ? Date.parse(entry.updatedAt) : Number.NaN;
  return checkWorkspaceAssistant({
    id: toWorkspaceAssistantId(id),
    source: 'workspace',
    name: trimmed(entry.name),
    description: trimmed(entry.description ?? ''),
    instructions: entry.instructions ?? '',
    connectorIds,
    connectorNames: connectorNamesOf(entry.connectorNames, connectorIds),
    skillNames: Array.isArray(skills) ? skills.map((skill) => Object(skill).name) : skills,
    skills,
    materials: Array.isArray(materials) ? materials.map(toMaterial) : materials,
    createdAt: updatedAt,
    updatedAt,
    ...(isOneLineText(contentUpdatedAt, MAX_VERSION_LENGTH) && { contentUpdatedAt }),
  });
}

function trimmed(value: unknown): unknown {
  return isText(value) ? value.trim() : value;
}

function connectorNamesOf(names: unknown, ids: unknown): Readonly<Record<string, unknown>> {
  if (!isRecord(names) || !Array.isArray(ids)) return {};
  const wanted = new Set(ids);
  const known = Object.entries(names).map(([id, name]) => [id, trimmed(name)] as const);
  return Object.fromEntries(
    known.filter(([id, name]) => wanted.has(id) && isOneLineText(name, MAX_CONNECTOR_NAME_LENGTH)),
  );
}

/** Removes repeated entries. Leaves invalid values for `checkWorkspaceAssistant` to report. */
function withoutRepeats(list: unknown, key: 'name' | 'nodeId'): unknown {
  if (!Array.isArray(list)) return list;
  const seen = new Set<unknown>();
  return list.filter((entry) => {
    if (!isRecord(entry)) return true;
    if (seen.has(entry[key])) return false;
    seen.add(entry[key]);
    return true;
  });
}

function toMaterial(entry: unknown): unknown {
  if (!isRecord(entry)) return entry;
  const { kind, nodeId: ref, name, purpose } = entry;
  return {
    source: 'team-space',
    kind,
    ref,
    name: trimmed(name),
    purpose: trimmed(purpose ?? ''),
  };
}
