import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetry } from '../../common/atomic-files.ts';
import { errorCode, errorCodeOrUnknown } from '../../common/errors.ts';
import { exists, readFileBounded, removeTree, unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { createQueue } from '../../common/queue.ts';
import { SkillArchiveError } from '../archives/archive-error.ts';
import { decodeUtf8 } from '../archives/decode-utf8.ts';
import { readFrontmatter, skillFromFrontmatter } from '../archives/frontmatter.ts';
import { isSkillName, SKILL_FILE } from '../archives/limits.ts';
import { readSkillArchive } from '../archives/read-skill-archive.ts';
import type { ZipEntry } from '../archives/read-zip.ts';
import { writeSkillFolder } from '../archives/skill-folder.ts';
import { personalSkillsFolder } from './folder.ts';
import { assertPortablePaths, isWindowsDeviceName } from './portable-names.ts';
import type { LocalSkill, LocalSkillImportResult } from './records.ts';

const MAX_SKILL_MD_BYTES = 1024 * 1024;
const STAGING = '.skill-import-';

/** Stores the user's own skills, which the agent reads from their folders. */
export class LocalSkillStore {
  readonly home: string;
  readonly #folder: string;
  readonly #log: Log;
  readonly #queue = createQueue();

  constructor(harnessHome: string, log: Log) {
    this.home = harnessHome;
    this.#folder = personalSkillsFolder(harnessHome);
    this.#log = log;
  }

  /** Lists the skills by name. Leaves out invalid ones. */
  async list(): Promise<readonly LocalSkill[]> {
    const stats = await unlessMissing(lstat(this.#folder));
    if (!stats) return [];
    if (stats.isSymbolicLink()) throw new Error('Personal root must not be a link.');
    const skills: LocalSkill[] = [];
    for (const entry of await readdir(this.#folder, { withFileTypes: true })) {
      const text = entry.isDirectory() && (await this.#skillMd(entry.name));
      const skill = text ? skillFromFrontmatter(readFrontmatter(text)) : undefined;
      if (skill?.name === entry.name) skills.push(skill);
    }
    return skills.toSorted((left, right) => left.name.localeCompare(right.name));
  }

  /** Returns the text of the `SKILL.md`. */
  async detail(name: unknown): Promise<string> {
    const skill = (await this.list()).find((listed) => listed.name === name);
    const text = skill && (await this.#skillMd(skill.name));
    if (text === undefined) throw new Error('Unknown personal Skill.');
    return text;
  }

  /** Imports a skill from an untrusted ZIP archive. Imports run one at a time. */
  import(archive: Uint8Array): Promise<LocalSkillImportResult> {
    return this.#queue(() => this.#importNow(archive));
  }

  async #importNow(archive: Uint8Array): Promise<LocalSkillImportResult> {
    let entries: readonly ZipEntry[];
    let skill: LocalSkill;
    try {
      entries = readSkillArchive(archive, true);
      assertPortablePaths(entries.map(({ path }) => path));
      skill = readMetadata(entries);
    } catch (error) {
      const { reason, path } =
        error instanceof SkillArchiveError ? error : { reason: 'archive-corrupt' as const };
      this.#log(`[skills-local] import rejected: stage=validate reason=${reason}`);
      return { kind: 'invalid', reason, ...(path !== undefined && { path: displayPath(path) }) };
    }
    try {
      return await this.#publish(skill, entries);
    } catch (error) {
      const code = errorCode(error) ?? '';
      const known = /^[A-Z\d_]+$/.test(code) ? code : 'filesystem-error';
      this.#log(`[skills-local] import failed: stage=publish code=${known}`);
      return {
        kind: 'failed',
        reason: isAccessDenied(error) ? 'permission-denied' : 'write-failed',
      };
    }
  }

  /** Writes to a temporary folder and renames it, so that the agent never sees a partial skill. */
  async #publish(skill: LocalSkill, entries: readonly ZipEntry[]): Promise<LocalSkillImportResult> {
    await mkdir(this.#folder, { recursive: true });
    if ((await lstat(this.#folder)).isSymbolicLink()) return { kind: 'failed' };
    const target = join(this.#folder, skill.name);
    if (await exists(target)) return { kind: 'conflict' };
    for (const name of await readdir(this.home)) {
      // Left by an import that was interrupted when the app ended.
      if (name.startsWith(STAGING)) await removeTree(join(this.home, name)).catch(() => {});
    }
    const staging = join(this.home, STAGING + randomUUID());
    try {
      await writeSkillFolder(staging, entries);
      await renameWithRetry(staging, target);
    } finally {
      await removeTree(staging).catch(() => {});
    }
    return { kind: 'ok', value: skill };
  }

  /** Keeps a byte-order mark, because the agent does not recognize such a skill either. */
  async #skillMd(name: string): Promise<string | undefined> {
    if (!isSkillName(name)) return undefined;
    const path = join(this.#folder, name, SKILL_FILE);
    const content = await readFileBounded(path, { maxBytes: MAX_SKILL_MD_BYTES });
    return content.kind === 'read' ? Buffer.from(content.bytes).toString() : undefined;
  }
}

export function isAccessDenied(error: unknown): boolean {
  return ['EACCES', 'EPERM'].includes(errorCodeOrUnknown(error));
}

function readMetadata(entries: readonly ZipEntry[]): LocalSkill {
  const skillMd = entries.find(({ path }) => path === SKILL_FILE);
  const skill = skillMd && skillFromFrontmatter(readFrontmatter(decodeUtf8(skillMd.content)));
  if (!skill) {
    throw new SkillArchiveError('missing-description', 'Skill description must not be blank.');
  }
  if (isWindowsDeviceName(skill.name)) {
    throw new SkillArchiveError('invalid-name', 'Skill name is a reserved device name.');
  }
  return skill;
}

/** Shortens an untrusted path for display. */
function displayPath(path: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: it removes control characters.
  return path.replaceAll(/[\0-\x1f\x7f]/g, '').slice(0, 200);
}
