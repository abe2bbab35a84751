import { discardBody } from '../../common/discard-body.ts';
import { describeError } from '../../common/errors.ts';
import { isOneOf, isRecord, isText, nonEmptyText, parseEach } from '../../common/records.ts';
import type { HarnessApi } from '../../harness/index.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';

/** One of the user's own assistants, as the harness stores it. */
export interface UploadSourceRecord {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  readonly skillNames: readonly string[];
  /** Skills that are part of the harness. */
  readonly builtinSkillNames?: readonly string[];
  readonly materials: readonly UploadMaterial[];
}

export interface UploadMaterial {
  readonly source: 'local' | 'my-files' | 'team-space';
  readonly kind: MaterialKind;
  /** Path on this computer, or id of a cloud file. */
  readonly ref: string;
  readonly purpose: string;
  readonly name?: string;
}

export type HarnessRecord =
  | { readonly kind: 'ok'; readonly assistant: unknown }
  | { readonly kind: 'not-found' }
  | { readonly kind: 'unavailable'; readonly message: string };

export type HarnessRecordReader = (assistantId: string) => Promise<HarnessRecord>;

const SOURCES = ['local', 'my-files', 'team-space'] as const;
const UPLOAD_SOURCE_PATH = '/api/desktop-assistant.upload-source';

/** Returns the key of a material in the maps of an upload. */
export function materialKey({
  source,
  kind,
  ref,
}: Pick<UploadMaterial, 'source' | 'kind' | 'ref'>): string {
  return `${source}:${kind}:${ref}`;
}

/** Reads an assistant from the running harness. Never rejects. */
export function createHarnessRecordReader(ask: HarnessApi): HarnessRecordReader {
  const failed = (problem: string): HarnessRecord => ({
    kind: 'unavailable',
    message: `Harness ${UPLOAD_SOURCE_PATH}${problem}`,
  });

  return async (id) => {
    let response: Response;
    try {
      response = await ask(UPLOAD_SOURCE_PATH, { id });
    } catch (error) {
      return failed(`: ${describeError(error)}`);
    }
    if (!response.ok) {
      discardBody(response);
      if (response.status === 404) return { kind: 'not-found' };
      return failed(` answered HTTP ${response.status}`);
    }
    try {
      const body: unknown = await response.json();
      if (!isRecord(body) || !('assistant' in body)) return failed(' answered an unexpected shape');
      const { assistant, builtinSkillNames } = body;
      if (builtinSkillNames === undefined) return { kind: 'ok', assistant };
      if (!parseEach(builtinSkillNames, parseText)) {
        return { kind: 'unavailable', message: 'Harness returned invalid bundled skill names' };
      }
      return {
        kind: 'ok',
        assistant: isRecord(assistant) ? { ...assistant, builtinSkillNames } : assistant,
      };
    } catch (error) {
      return failed(` did not answer (${describeError(error)})`);
    }
  };
}

/** Returns undefined if any field is invalid. */
export function parseUploadSourceRecord(value: unknown): UploadSourceRecord | undefined {
  if (!isRecord(value) || value.source !== 'personal') return undefined;
  const { id, description, instructions } = value;
  const name = isText(value.name) ? value.name.trim() : '';
  if (!isText(id) || !isText(description) || !isText(instructions) || !name) return undefined;
  const connectorIds = parseEach(value.connectorIds, nonEmptyText);
  const skillNames = parseEach(value.skillNames, nonEmptyText);
  const builtin = parseEach(value.builtinSkillNames ?? [], nonEmptyText);
  const materials = parseEach(value.materials, parseMaterial);
  if (!connectorIds || !skillNames || !builtin || !materials) return undefined;
  return {
    id,
    name,
    description,
    instructions,
    // Colleagues' apps drop an assistant that lists a connector twice.
    connectorIds: [...new Set(connectorIds)],
    skillNames: [...new Set(skillNames)],
    ...(value.builtinSkillNames !== undefined && { builtinSkillNames: builtin }),
    materials,
  };
}

function parseMaterial(value: unknown): UploadMaterial | undefined {
  if (!isRecord(value)) return undefined;
  const { source, kind, purpose = '' } = value;
  const ref = nonEmptyText(value.ref);
  const name = nonEmptyText(value.name);
  if (!isOneOf(SOURCES, source) || !isOneOf(MATERIAL_KINDS, kind)) return undefined;
  if (!ref || !isText(purpose)) return undefined;
  // Colleagues' apps accept only a single line.
  const line = purpose.trim().replace(/[\r\n]+/g, ' ');
  return { source, kind, ref, purpose: line, ...(name && { name }) };
}

function parseText(value: unknown): string | undefined {
  return isText(value) ? value : undefined;
}
