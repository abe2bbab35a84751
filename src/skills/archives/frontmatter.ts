import { isAlias, isMap, isScalar, LineCounter, parseDocument } from 'yaml';
import { isText } from '../../common/records.ts';
import { SkillArchiveError } from './archive-error.ts';
import { decodeUtf8 } from './decode-utf8.ts';
import { isSkillName, SKILL_UPLOAD_LIMITS } from './limits.ts';

/** The YAML block at the top of a `SKILL.md`. */
export type Frontmatter =
  | { readonly kind: 'read'; readonly name: unknown; readonly description: unknown }
  | { readonly kind: 'missing' }
  | { readonly kind: 'invalid'; readonly message: string };

/** Longer YAML texts can be written so that parsing blocks the app for minutes. */
const MAX_FRONTMATTER_BYTES = 16 * 1024;

/** Returns the text between the first line, which must be "---", and the next such line. */
function extractFrontmatter(text: string): string | undefined {
  const lines = text.split('\n');
  const isMarker = (line: string | undefined) => line === '---' || line === '---\r';
  const end = lines.findIndex((line, index) => index > 0 && isMarker(line));
  if (end < 0 || !isMarker(lines[0])) return undefined;
  return lines
    .slice(1, end)
    .map((line) => `${line}\n`)
    .join('');
}

/** Reads the name and the description of a skill. */
export function readFrontmatter(text: string): Frontmatter {
  const yaml = extractFrontmatter(text);
  if (yaml === undefined) return { kind: 'missing' };
  const invalid = (position = ''): Frontmatter => ({
    kind: 'invalid',
    message: `SKILL.md frontmatter is invalid YAML${position}.`,
  });
  if (Buffer.byteLength(yaml) > MAX_FRONTMATTER_BYTES) return invalid();

  const lineCounter = new LineCounter();
  // With thousands of errors, formatting their messages takes longer than parsing.
  const document = parseDocument(yaml, { lineCounter, prettyErrors: false });
  const [error] = document.errors;
  if (error) {
    const { line, col } = lineCounter.linePos(error.pos[0]);
    return invalid(` at line ${line}, column ${col}`);
  }
  const { contents } = document;
  if (!isMap(contents)) {
    return { kind: 'invalid', message: 'SKILL.md frontmatter must be a YAML mapping.' };
  }
  // Converting the whole document takes seconds if its keys are nested lists.
  const entry = (key: string): unknown => {
    const node = contents.get(key, true);
    const target = isAlias(node) ? node.resolve(document) : node;
    return isScalar(target) ? target.value : undefined;
  };
  return { kind: 'read', name: entry('name'), description: entry('description') };
}

/** Returns undefined if the skill has no valid name or no description. */
export function skillFromFrontmatter(
  frontmatter: Frontmatter,
): { readonly name: string; readonly description: string } | undefined {
  if (frontmatter.kind !== 'read') return undefined;
  const { name, description } = frontmatter;
  const isDescribed = isText(description) && description.trim() !== '';
  return isSkillName(name) && isDescribed ? { name, description } : undefined;
}

/** Throws if the `SKILL.md` has no valid name or description. Uploads also have length limits. */
export function assertSkillFrontmatter(skillMd: Uint8Array, localUpload = false): void {
  const frontmatter = readFrontmatter(decodeSkillMd(skillMd));
  if (frontmatter.kind === 'missing') {
    throw new SkillArchiveError('missing-frontmatter', 'SKILL.md is missing YAML frontmatter.');
  }
  if (frontmatter.kind === 'invalid')
    throw new SkillArchiveError('invalid-yaml', frontmatter.message);

  const { name, description } = frontmatter;
  if (!isSkillName(name)) {
    throw new SkillArchiveError(
      'invalid-name',
      'SKILL.md frontmatter "name" must be kebab-case (lowercase letters, digits, hyphens).',
    );
  }
  if (localUpload && name.length > SKILL_UPLOAD_LIMITS.name) {
    throw new SkillArchiveError('name-too-long', 'Skill name exceeds 80 characters.');
  }
  if (!isText(description) || description === '') {
    throw new SkillArchiveError(
      'missing-description',
      'SKILL.md frontmatter is missing a non-empty "description".',
    );
  }
  if (localUpload && description.trim().length > SKILL_UPLOAD_LIMITS.description) {
    throw new SkillArchiveError(
      'description-too-long',
      'Skill description exceeds 300 characters.',
    );
  }
}

function decodeSkillMd(bytes: Uint8Array): string {
  try {
    return decodeUtf8(bytes);
  } catch {
    throw new SkillArchiveError('invalid-encoding', 'SKILL.md must use UTF-8.');
  }
}
