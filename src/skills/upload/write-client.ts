import { type AppServerAccess, askAppServer } from '../../account/index.ts';
import { isOneOf, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import { sha256Of } from '../../common/sha256.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';
import type { AssistantConflict, FaultyReference, NamedRecord } from './records.ts';

/** The fields of an assistant that an upload writes. */
export interface AssistantFields {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  /** Market ids. */
  readonly skills: readonly string[];
  readonly materials: readonly AssistantMaterial[];
}

export interface AssistantMaterial {
  readonly kind: MaterialKind;
  /** Id in Team Space. */
  readonly nodeId: string;
  readonly purpose: string;
}

/** The current state of an assistant on the server. */
export interface AssistantDetail extends AssistantFields {
  readonly id: string;
  /** Version of the content. Only the server understands it. */
  readonly contentUpdatedAt: string | null;
  readonly contentUpdatedBy: NamedRecord | null;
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

/** The assistant to update, if it still has the expected version. Null allows any version. */
export interface AssistantWriteTarget {
  readonly id: string;
  readonly expectedUpdatedAt: string | null;
}

/** Reads and writes single assistants of the workspace. Never rejects. */
export interface AssistantsWriteClient {
  read(id: string): Promise<AssistantReadResult>;
  /** Lists all assistants. Several may have the same name. */
  list(): Promise<AssistantListResult>;
  /** Creates an assistant, or updates the target if there is one. */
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
    const response = await askAppServer(access, {
      path: ['assistants', ...path],
      timeoutMs: TIMEOUT_MS,
      ...request,
    });
    if (response.kind === 'answered') return response;
    if (response.kind === 'signed-out') return response.kind;
    return response.kind === 'timeout' ? 'failed' : 'offline';
  }

  async function get(path: readonly string[]): Promise<Body | AssistantReadFailure | 'gone'> {
    const response = await ask(path);
    if (isText(response)) return response;
    if (response.ok) return response.body ?? 'failed';
    return READ_FAILURES.get(response.status) ?? 'failed';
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
      const response = await ask(target ? [target.id] : [], {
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
      if (isText(response)) return { kind: response };
      const { status, ok, body } = response;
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
    changedFields: parseTexts(changedFields),
    ...lastChangeOf(isRecord(assistant) ? assistant : {}),
  };
}

/**
 * Returns who has last changed the content. Older servers only tell the last change of any kind.
 */
function lastChangeOf(assistant: Body) {
  return {
    updatedBy: parseMember(assistant.contentUpdatedBy) ?? parseMember(assistant.updatedBy),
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
    connectorIds: parseTexts(value.connectorIds),
    skills: parseTexts(value.skills),
    materials: Array.isArray(value.materials) ? value.materials.flatMap(parseMaterial) : [],
    contentUpdatedAt: updatedAt,
    contentUpdatedBy: updatedBy,
    lastUploadedBy: parseMember(value.lastUploadedBy),
  };
}

function parseMaterial(value: unknown): readonly AssistantMaterial[] {
  if (!isRecord(value)) return [];
  const { kind, nodeId, purpose } = value;
  if (!isOneOf(MATERIAL_KINDS, kind) || !isText(nodeId)) return [];
  return [{ kind, nodeId, purpose: isText(purpose) ? purpose : '' }];
}

function parseTexts(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter(isText) : [];
}

function parseMember(value: unknown): NamedRecord | null {
  const id = isRecord(value) && nonEmptyText(value.id);
  return id ? { id, name: nonEmptyText(value.name) ?? '' } : null;
}

/** Returns the names of the fields that an update would change. */
export function changedFieldsOf(
  assistant: AssistantDetail,
  fields: AssistantFields,
): readonly string[] {
  const current = comparableFields(assistant);
  return Object.entries(comparableFields(fields)).flatMap(([name, value]) =>
    JSON.stringify(value) === JSON.stringify(current[name]) ? [] : [name],
  );
}

/** Returns a hash that is equal for two assistants if `changedFieldsOf` finds no difference. */
export function hashOfFields(fields: AssistantFields): string {
  return sha256Of(JSON.stringify(comparableFields(fields)));
}

/** Returns the fields that an upload writes, without what the server adds to them. */
function comparableFields(fields: AssistantFields): Readonly<Record<string, unknown>> {
  const { name, description, instructions, connectorIds, skills } = fields;
  const materials = fields.materials.map(({ kind, nodeId, purpose }) => [kind, nodeId, purpose]);
  return { name, description, instructions, connectorIds, skills, materials };
}
