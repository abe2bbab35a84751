import { isCount, isOneOf, isRecord, isText, parseEach } from '../../common/records.ts';
import { isSkillName } from '../archives/limits.ts';

/** An assistant that a member has shared in the workspace. The harness reads them from a file. */
export interface WorkspaceAssistant {
  /** "ws:" followed by the id on the server. */
  readonly id: string;
  readonly source: 'workspace';
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  /** Names of the connectors by their ids, as far as they are known. */
  readonly connectorNames: Readonly<Record<string, string>>;
  readonly skillNames: readonly string[];
  readonly skills: readonly WorkspaceAssistantSkill[];
  readonly materials: readonly WorkspaceAssistantMaterial[];
  /** In milliseconds since 1970. */
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Version of the content. Only the server understands it. */
  readonly contentUpdatedAt?: string;
}

export interface WorkspaceAssistantSkill {
  readonly marketId: string;
  readonly name: string;
}

export interface WorkspaceAssistantMaterial {
  readonly source: 'team-space';
  readonly kind: MaterialKind;
  /** The id of a file or folder in Team Space. */
  readonly ref: string;
  readonly purpose: string;
  readonly name: string;
}

export const MATERIAL_KINDS = ['file', 'folder'] as const;
export type MaterialKind = (typeof MATERIAL_KINDS)[number];

/** The first invalid field of an assistant. */
export type AssistantFault =
  | 'entry is not an object'
  | 'id'
  | 'source'
  | 'name'
  | 'description'
  | 'instructions'
  | 'connectorIds'
  | 'connectorNames'
  | 'skills'
  | 'skillNames'
  | 'materials'
  | 'updatedAt'
  | 'contentUpdatedAt';

/** Why this app leaves an assistant of the workspace out of its list. */
export type DropReason = AssistantFault | 'too-many';

export const MAX_ASSISTANTS = 200;
/**
 * In characters, or in entries for a list. Assistants that exceed a limit are left out of the list.
 */
export const MAX_LENGTHS = {
  name: 40,
  description: 120,
  instructions: 4000,
  connectorIds: 100,
  skillNames: 100,
  materials: 20,
} as const;
const MAX_REFERENCE_LENGTH = 200;
export const MAX_CONNECTOR_NAME_LENGTH = 200;
export const MAX_SKILL_NAME_LENGTH = 64;
export const MAX_MATERIAL_NAME_LENGTH = 200;
export const MAX_PURPOSE_LENGTH = 200;
export const MAX_VERSION_LENGTH = 64;

const WORKSPACE_ID_PREFIX = 'ws:';
const PLIVEX_ID = /^[\w-]{1,64}$/;

export function isPlivexId(value: unknown): value is string {
  return isText(value) && PLIVEX_ID.test(value);
}

export function toWorkspaceAssistantId(plivexId: string): string {
  return WORKSPACE_ID_PREFIX + plivexId;
}

/** Returns the id on the server of a workspace assistant, or undefined for any other assistant. */
export function plivexAssistantIdOf(id: string): string | undefined {
  if (!id.startsWith(WORKSPACE_ID_PREFIX)) return undefined;
  return id.slice(WORKSPACE_ID_PREFIX.length) || undefined;
}

/** Validates an assistant from the server or from the saved file. */
export function checkWorkspaceAssistant(value: unknown): WorkspaceAssistant | AssistantFault {
  if (!isRecord(value)) return 'entry is not an object';
  const { id, source, name, description, instructions, createdAt, updatedAt } = value;
  if (!isText(id) || !isPlivexId(plivexAssistantIdOf(id))) return 'id';
  if (source !== 'workspace') return 'source';
  if (!isTextWithin(name, MAX_LENGTHS.name) || name.trim() === '') return 'name';
  if (!isTextWithin(description, MAX_LENGTHS.description)) return 'description';
  if (!isTextWithin(instructions, MAX_LENGTHS.instructions)) return 'instructions';
  const connectorIds = parseConnectorIds(value.connectorIds);
  if (!connectorIds) return 'connectorIds';
  const connectorNames = parseConnectorNames(value.connectorNames ?? {}, connectorIds);
  if (!connectorNames) return 'connectorNames';
  const skills = parseSkills(value.skills);
  if (!skills) return 'skills';
  const skillNames = skills.map((skill) => skill.name);
  if (!isSameList(value.skillNames, skillNames)) return 'skillNames';
  const materials = parseMaterials(value.materials);
  if (!materials) return 'materials';
  if (!isCount(createdAt) || !isCount(updatedAt)) return 'updatedAt';
  const { contentUpdatedAt } = value;
  const hasVersion = contentUpdatedAt !== undefined;
  if (hasVersion && !isOneLineText(contentUpdatedAt, MAX_VERSION_LENGTH)) return 'contentUpdatedAt';
  return {
    id,
    source,
    name,
    description,
    instructions,
    connectorIds,
    connectorNames,
    skillNames,
    skills,
    materials,
    createdAt,
    updatedAt,
    ...(hasVersion && { contentUpdatedAt }),
  };
}

/** Checks for a text that is not empty and has no line breaks or other control characters. */
export function isOneLineText(value: unknown, maxLength = MAX_REFERENCE_LENGTH): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: it looks for control characters.
  return isTextWithin(value, maxLength) && value !== '' && !/[\0-\x1f\x7f]/.test(value);
}

function isTextWithin(value: unknown, maxLength: number): value is string {
  return isText(value) && value.length <= maxLength;
}

function isSameList(value: unknown, expected: readonly string[]): boolean {
  return (
    Array.isArray(value) &&
    value.length === expected.length &&
    expected.every((entry, index) => entry === value[index])
  );
}

function parseConnectorIds(value: unknown): readonly string[] | undefined {
  const parse = (id: unknown) => (isOneLineText(id) ? id : undefined);
  return parseList(value, MAX_LENGTHS.connectorIds, parse, String);
}

function parseConnectorNames(
  value: unknown,
  connectorIds: readonly string[],
): Readonly<Record<string, string>> | undefined {
  if (!isRecord(value)) return undefined;
  const names = Object.entries(value).filter(
    (entry): entry is [string, string] =>
      connectorIds.includes(entry[0]) && isOneLineText(entry[1], MAX_CONNECTOR_NAME_LENGTH),
  );
  return names.length === Object.keys(value).length ? Object.fromEntries(names) : undefined;
}

function parseSkills(value: unknown): readonly WorkspaceAssistantSkill[] | undefined {
  return parseList(
    value,
    MAX_LENGTHS.skillNames,
    (skill) => {
      if (!isRecord(skill)) return undefined;
      const { marketId, name } = skill;
      const isNamed = isSkillName(name) && name.length <= MAX_SKILL_NAME_LENGTH;
      return isOneLineText(marketId) && isNamed ? { marketId, name } : undefined;
    },
    ({ name }) => name,
  );
}

function parseMaterials(value: unknown): readonly WorkspaceAssistantMaterial[] | undefined {
  return parseList(
    value,
    MAX_LENGTHS.materials,
    (material) => {
      if (!isRecord(material)) return undefined;
      const { source, kind, ref, purpose, name } = material;
      if (source !== 'team-space' || !isOneOf(MATERIAL_KINDS, kind)) return undefined;
      if (!isOneLineText(ref) || !isOneLineText(name, MAX_MATERIAL_NAME_LENGTH)) return undefined;
      if (!isTextWithin(purpose, MAX_PURPOSE_LENGTH) || /[\r\n]/.test(purpose)) return undefined;
      if (name !== name.trim() || purpose !== purpose.trim()) return undefined;
      return { source, kind, ref, purpose, name };
    },
    ({ ref }) => ref,
  );
}

/** Returns undefined if an entry is invalid or two entries have the same key. */
function parseList<Entry>(
  value: unknown,
  maxLength: number,
  parse: (entry: unknown) => Entry | undefined,
  keyOf: (entry: Entry) => string,
): readonly Entry[] | undefined {
  if (!Array.isArray(value) || value.length > maxLength) return undefined;
  const entries = parseEach(value, parse);
  return entries && new Set(entries.map(keyOf)).size === entries.length ? entries : undefined;
}
