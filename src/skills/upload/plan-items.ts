import { posix, win32 } from 'node:path';
import { isOneOf } from '../../common/records.ts';
import { MAX_LENGTHS, MAX_PURPOSE_LENGTH, MAX_SKILL_NAME_LENGTH } from '../assistants/records.ts';
import { MAX_SYNCED_FILE_BYTES } from '../materials/records.ts';
import { DEFAULT_SKILL_CATEGORY, SKILL_CATEGORIES } from './categories.ts';
import type { PublishedSkill, UploadLink } from './links.ts';
import type {
  InstructionItem,
  LengthExcess,
  MaterialItem,
  SkillItem,
  TargetItem,
} from './records.ts';
import type { OwnSkillPackage } from './skill-package.ts';
import type { SkillSource } from './skill-sources.ts';
import { materialKey, type UploadMaterial, type UploadSourceRecord } from './source-record.ts';
import {
  type MaterialFacts,
  newBytesOf,
  type SurveyedFile,
  surveyCloudFiles,
  totalsOfFiles,
} from './survey.ts';

const MAX_EXCERPT_LENGTH = 80;

/** State of the assistant in the workspace that an earlier upload has created. */
export interface LinkedAssistantState {
  readonly gone: boolean;
  /** Undefined if the assistant could not be read. */
  readonly name?: string | undefined;
}

export function classifyTarget(
  record: UploadSourceRecord,
  link: UploadLink | undefined,
  linked: LinkedAssistantState,
): TargetItem {
  const category = 'target';
  const { name } = record;
  const excess = excessOf(record);
  if (excess.length > 0) return { category, status: 'block', reason: 'too-long', name, excess };
  if (!link) return { category, status: 'ok', reason: 'create', name };
  const { workspaceAssistantId } = link;
  if (linked.gone) {
    return { category, status: 'warn', reason: 'recreate', name, workspaceAssistantId };
  }
  const isRenamed = linked.name !== undefined && linked.name !== name;
  return {
    category,
    status: isRenamed ? 'warn' : 'ok',
    reason: 'update',
    name,
    workspaceAssistantId,
    ...(isRenamed && { renamedFrom: linked.name }),
  };
}

function excessOf(record: UploadSourceRecord): readonly LengthExcess[] {
  const fields = Object.keys(MAX_LENGTHS) as (keyof typeof MAX_LENGTHS)[];
  return fields
    .map((field) => ({ field, length: record[field].length, limit: MAX_LENGTHS[field] }))
    .filter(({ length, limit }) => length > limit);
}

export function classifySkill(
  name: string,
  source: SkillSource | undefined,
  published: PublishedSkill | undefined,
): SkillItem {
  const category = 'skill';
  switch (source?.kind) {
    case 'own':
      return classifyOwnSkill(name, source.package, published);
    case 'market': {
      const { marketId, contentHash, localContentHash } = source;
      if (name.length > MAX_SKILL_NAME_LENGTH) {
        return { category, status: 'block', reason: 'package-frontmatter', name, marketId };
      }
      const recorded = contentHash.replace(/^sha256:/, '').toLowerCase();
      const isModified = localContentHash !== null && localContentHash !== recorded;
      return isModified
        ? { category, status: 'warn', reason: 'market-modified', name, marketId }
        : { category, status: 'ok', reason: 'market', name, marketId };
    }
    case 'builtin':
      return { category, status: 'block', reason: 'builtin-local-only', name };
    default:
      return { category, status: 'block', reason: 'missing', name };
  }
}

function classifyOwnSkill(
  name: string,
  read: OwnSkillPackage,
  published: PublishedSkill | undefined,
): SkillItem {
  const category = 'skill';
  if (read.kind === 'invalid') {
    const { reason, detail } = read;
    return { category, status: 'block', reason, name, ...(detail !== undefined && { detail }) };
  }
  const { contentHash, fileCount, byteSize } = read;
  const facts = { contentHash, fileCount, byteSize };
  if (!published) {
    const skillCategory = DEFAULT_SKILL_CATEGORY;
    return { category, status: 'ok', reason: 'own-publish', name, skillCategory, ...facts };
  }
  const { marketId } = published;
  if (published.contentHash === contentHash) {
    return { category, status: 'ok', reason: 'own-published', name, marketId };
  }
  const skillCategory = isOneOf(SKILL_CATEGORIES, published.category)
    ? published.category
    : DEFAULT_SKILL_CATEGORY;
  return { category, status: 'ok', reason: 'own-update', name, marketId, skillCategory, ...facts };
}

/**
 * Checks all materials together, because they share the free storage of Team Space. Files that an
 * earlier upload has sent need no more storage, even if that upload failed.
 */
export function classifyMaterials(
  materials: readonly UploadMaterial[],
  facts: MaterialFacts,
  sent: ReadonlyMap<string, string>,
): readonly MaterialItem[] {
  const items = materials.map((material) => classifyMaterial(material, facts));
  if (!facts.teamSpace) return items;
  const { remainingBytes, tree } = facts.teamSpace;
  let needed = 0;
  for (const [key, survey] of facts.surveys) {
    if (survey.kind === 'files') {
      needed += newBytesOf(survey.files, sent.get(key), tree);
    }
  }
  if (needed <= remainingBytes) return items;
  return items.map((item) =>
    item.reason === 'local' || item.reason === 'my-files'
      ? { ...item, status: 'block', reason: 'quota-exceeded', remainingBytes }
      : item,
  );
}

function classifyMaterial(material: UploadMaterial, facts: MaterialFacts): MaterialItem {
  const { source, kind, ref, purpose } = material;
  const key = materialKey(material);
  const survey = facts.surveys.get(key);
  const base = { category: 'material', source, kind, ref, name: nameOf(material) } as const;
  const blocked = (reason: MaterialItem['reason'], details: Partial<MaterialItem> = {}) =>
    ({ ...base, status: 'block', reason, ...details }) as const;

  if (!purpose) return blocked('purpose-missing');
  if (purpose.length > MAX_PURPOSE_LENGTH) return blocked('purpose-too-long');
  const tooLarge = (files: readonly SurveyedFile[], limitBytes: number) => {
    const file = files.find(({ size }) => size > limitBytes);
    const name = file?.segments.join('/') || base.name;
    return file && blocked('file-too-large', { file: name, limitBytes });
  };
  if (source === 'team-space') {
    const found = surveyCloudFiles(material, facts.teamSpace?.tree);
    const files = found.kind === 'files' ? found.files : [];
    const problem = tooLarge(files, MAX_SYNCED_FILE_BYTES);
    // Colleagues get the other files of a folder.
    if (problem) return { ...problem, status: kind === 'folder' ? 'warn' : 'block' };
    return { ...base, status: 'ok', reason: 'team-space' };
  }
  if (!survey || survey.kind === 'unavailable') {
    return blocked(source === 'my-files' ? 'my-files-unavailable' : 'team-space-unavailable');
  }
  if (survey.kind === 'missing') {
    const { folder } = survey;
    return blocked('missing', folder === undefined ? {} : { file: folder });
  }
  if (survey.kind === 'too-many-files') {
    return blocked('too-many-files', { fileCount: survey.count });
  }
  if (!facts.teamSpace) return blocked('team-space-unavailable');
  const pending = facts.pending.get(key);
  const problem = tooLarge(survey.files, facts.teamSpace.maxFileBytes);
  if (problem) return problem;
  const overwritten = facts.overwritten.get(key);
  return {
    ...base,
    status: overwritten ? 'warn' : 'ok',
    reason: source,
    ...(overwritten && { overwritten }),
    name: survey.name,
    ...totalsOfFiles(survey.files),
    ...(pending && { sendFileCount: pending.fileCount, sendByteSize: pending.byteSize }),
  };
}

/** Accepts paths of every operating system: the assistant may come from another computer. */
function nameOf({ source, ref, name }: UploadMaterial): string {
  if (name) return name;
  if (source !== 'local') return ref;
  const { basename } = /^(?:[a-z]:[\\/]|\\\\)/i.test(ref) ? win32 : posix;
  return basename(ref) || ref;
}

export function classifyInstructions({
  instructions,
}: UploadSourceRecord): readonly InstructionItem[] {
  return absolutePathsIn(instructions).map(({ line, excerpt }) => ({
    category: 'instruction',
    status: 'warn',
    reason: 'absolute-path',
    line,
    excerpt,
  }));
}

/** Characters that end a path in a text. */
const STOP = String.raw`\s'"\`<>()\[\]，。；：！？、）】」』`;
const ABSOLUTE_PATH = new RegExp(
  [
    `/(?:Users|home)/[^${STOP}]+`,
    String.raw`\b[A-Za-z]:[\\/][^${STOP}]*`,
    String.raw`\\\\[^${STOP}\\]+\\[^${STOP}]*`,
  ].join('|'),
  'g',
);

/** Finds paths such as "/Users/mei/prices.txt", with their line numbers. */
export function absolutePathsIn(
  text: string,
): readonly { readonly line: number; readonly excerpt: string }[] {
  return text.split(/\r?\n/).flatMap((line, index) =>
    (line.match(ABSOLUTE_PATH) ?? []).map((path) => ({
      line: index + 1,
      excerpt:
        path.length > MAX_EXCERPT_LENGTH ? `${path.slice(0, MAX_EXCERPT_LENGTH - 1)}…` : path,
    })),
  );
}
