import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { isOneOf, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';

import type { AssistantConflict, FaultyReference, NamedRecord } from './records.ts';

/** What an upload writes into the workspace. */
export interface AssistantFields {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  /** Their ids in the market. */
  readonly skills: readonly string[];
  readonly materials: readonly AssistantMaterial[];
}

export interface AssistantMaterial {
  readonly kind: MaterialKind;
  /** In Team Space. */
  readonly nodeId: string;
  readonly purpose: string;
}

/** An assistant as the server has it now. */
export interface AssistantDetail extends AssistantFields {
  readonly id: string;
  /** Its version, in the server's words: kept and sent back, never read. */
  readonly contentUpdatedAt: string | null;
  readonly contentUpdatedBy: NamedRecord | null;
  readonly createdAt: string | null;
  readonly lastUploadedBy: NamedRecord | null;
}

export type AssistantReadFailure = 'signed-out' | 'offline' | 'forbidden' | 'failed';

export type AssistantReadResult =
  | { readonly kind: 'ok'; readonly assistant: AssistantDetail }
  | { readonly kind: AssistantReadFailure | 'gone' };

export type AssistantListResult =
  | { readonly kind: 'ok'; readonly assistants: readonly NamedRecord[] }
  | { readonly kind: AssistantReadFailure };

export type AssistantWriteResult =
  | { readonly kind: 'ok'; readonly id: string; readonly contentUpdatedAt: string | null }
  | { readonly kind: 'assistant-changed'; readonly conflict: AssistantConflict }
  | { readonly kind: 'invalid-reference'; readonly reference: FaultyReference }
  | { readonly kind: AssistantReadFailure | 'profile-incomplete' | 'assistant-gone' };

/** An assistant to update, as long as it has that version; null takes any. */
export interface AssistantWriteTarget {
  readonly id: string;
  readonly expectedUpdatedAt: string | null;
}

/** The workspace's assistants, one by one. Never fails. */
export interface AssistantsWriteClient {
  read(id: string): Promise<AssistantReadResult>;
  /** All of them by name, which several may share. */
  list(): Promise<AssistantListResult>;
  /** Without a target, a new one. */
  write(fields: AssistantFields, target?: AssistantWriteTarget): Promise<AssistantWriteResult>;
}

type Body = Readonly<Record<string, unknown>>;

const DESK_UPLOAD_ORIGIN = 'desk_upload';
const TIMEOUT_MS = 30_000;

export function createWorkspaceAssistantsWriteClient(
  access: AppServerAccess,
): AssistantsWriteClient {
  async function ask(
    path: readonly string[],
    request: { readonly method?: 'POST' | 'PUT'; readonly body?: Body } = {},
  ) {
    const asked = { path: ['assistants', ...path], timeoutMs: TIMEOUT_MS, ...request };
    const answer = await askAppServer(access, asked);
    if (answer.kind === 'answered') return answer;
    if (answer.kind === 'signed-out') return answer.kind;
    return answer.kind === 'timeout' ? 'failed' : 'offline';
  }

  async function get(path: readonly string[]): Promise<Body | AssistantReadFailure | 'gone'> {
    const answer = await ask(path);
    if (isText(answer)) return answer;
    if (answer.ok) return answer.body ?? 'failed';
    return READ_FAILURES.get(answer.status) ?? 'failed';
  }

  return Object.freeze<AssistantsWriteClient>({
    async read(id) {
      const body = await get([id]);
      if (isText(body)) return { kind: body };
      const assistant = parseAssistant(body.assistant);
      return assistant ? { kind: 'ok', assistant } : { kind: 'failed' };
    },
    async list() {
      const body = await get([]);
      if (isText(body)) return { kind: body === 'gone' ? 'failed' : body };
      if (!Array.isArray(body.assistants)) return { kind: 'failed' };
      const assistants = body.assistants.flatMap((entry) => {
        const id = isRecord(entry) && nonEmptyText(entry.id);
        return id && isText(entry.name) ? [{ id, name: entry.name }] : [];
      });
      return { kind: 'ok', assistants };
    },
    async write(fields, target) {
      const { name, description, instructions, connectorIds, skills, materials } = fields;
      const expectedUpdatedAt = target?.expectedUpdatedAt ?? null;
      const answer = await ask(target ? [target.id] : [], {
        method: target ? 'PUT' : 'POST',
        body: {
          name,
          description,
          instructions,
          connectorIds,
          skills,
          materials: materials.map(({ kind, nodeId, purpose }) => ({ kind, nodeId, purpose })),
          origin: DESK_UPLOAD_ORIGIN,
          ...(expectedUpdatedAt !== null && { expectedUpdatedAt }),
        },
      });
      if (isText(answer)) return { kind: answer };
      const { status, ok, body } = answer;
      if (!ok) return writeFailureOf(status, body ?? {}, target !== undefined);
      const written = body?.assistant;
      const id = isRecord(written) && nonEmptyText(written.id);
      if (!id) return { kind: 'failed' };
      return { kind: 'ok', id, contentUpdatedAt: nonEmptyText(written.contentUpdatedAt) ?? null };
    },
  });
}

const READ_FAILURES: ReadonlyMap<number, AssistantReadFailure | 'gone'> = new Map([
  [401, 'signed-out'],
  [403, 'forbidden'],
  [404, 'gone'],
]);

function writeFailureOf(status: number, body: Body, isUpdate: boolean): AssistantWriteResult {
  if (status === 401) return { kind: 'signed-out' };
  if (status === 403) return { kind: 'forbidden' };
  if (status === 428) return { kind: 'profile-incomplete' };
  if (status === 404 && isUpdate) return { kind: 'assistant-gone' };
  if (status === 409 && body.error === 'assistant_changed') {
    return { kind: 'assistant-changed', conflict: conflictOf(body) };
  }
  if (status === 400 && body.error === 'invalid_reference' && isRecord(body.reference)) {
    const kind = nonEmptyText(body.reference.kind);
    const id = nonEmptyText(body.reference.id);
    if (kind && id) return { kind: 'invalid-reference', reference: { kind, id } };
  }
  return { kind: 'failed' };
}

function conflictOf({ changedFields, assistant }: Body): AssistantConflict {
  return {
    changedFields: textsOf(changedFields),
    ...lastChangeOf(isRecord(assistant) ? assistant : {}),
  };
}

/** Who has changed what it says, and when. Older servers only know of changes to anything. */
function lastChangeOf(assistant: Body) {
  return {
    updatedBy: personOf(assistant.contentUpdatedBy) ?? personOf(assistant.updatedBy),
    updatedAt:
      nonEmptyText(assistant.contentUpdatedAt) ?? nonEmptyText(assistant.updatedAt) ?? null,
  };
}

function parseAssistant(value: unknown): AssistantDetail | undefined {
  if (!isRecord(value)) return undefined;
  const { name, description, instructions } = value;
  const id = nonEmptyText(value.id);
  if (!id || !isText(name)) return undefined;
  const { updatedBy, updatedAt } = lastChangeOf(value);
  return {
    id,
    name,
    description: isText(description) ? description : '',
    instructions: isText(instructions) ? instructions : '',
    connectorIds: textsOf(value.connectorIds),
    skills: textsOf(value.skills),
    materials: Array.isArray(value.materials) ? value.materials.flatMap(materialOf) : [],
    contentUpdatedAt: updatedAt,
    contentUpdatedBy: updatedBy,
    createdAt: nonEmptyText(value.createdAt) ?? null,
    lastUploadedBy: personOf(value.lastUploadedBy),
  };
}

function materialOf(value: unknown): readonly AssistantMaterial[] {
  if (!isRecord(value)) return [];
  const { kind, nodeId, purpose } = value;
  if (!isOneOf(MATERIAL_KINDS, kind) || !isText(nodeId)) return [];
  return [{ kind, nodeId, purpose: isText(purpose) ? purpose : '' }];
}

function textsOf(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter(isText) : [];
}

function personOf(value: unknown): NamedRecord | null {
  const id = isRecord(value) && nonEmptyText(value.id);
  return id ? { id, name: nonEmptyText(value.name) ?? '' } : null;
}

/** What an update would change, by the names of the fields. */
export function changedFieldsOf(
  assistant: AssistantDetail,
  fields: AssistantFields,
): readonly string[] {
  const names = ['name', 'description', 'instructions', 'connectorIds', 'skills'] as const;
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const materialsOf = ({ materials }: AssistantFields) =>
    materials.map(({ kind, nodeId, purpose }) => [kind, nodeId, purpose]);
  return [
    ...names.filter((name) => !isSame(assistant[name], fields[name])),
    ...(isSame(materialsOf(assistant), materialsOf(fields)) ? [] : ['materials']),
  ];
}
