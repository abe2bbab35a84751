import type { Bilingual } from '../../../src/common/language.ts';
import type { MarketFailureKind } from '../../../src/skills/market/records.ts';
import type { LocalSkillImportResult } from '../../../src/skills/personal/records.ts';

type ImportReason = Extract<LocalSkillImportResult, { kind: 'invalid' }>['reason'];

const SIGN_IN: Bilingual = { zh: '请重新登录。', en: 'Please sign in again.' };
const LATER: Bilingual = {
  zh: '操作没有成功，请稍后重试。',
  en: 'That did not work. Try again later.',
};

const UNREADABLE: Bilingual = {
  zh: '技能市场暂时没有正确响应，请稍后重试。',
  en: 'The skill market is not responding correctly. Try again later.',
};

const MARKET: Readonly<Record<MarketFailureKind, Bilingual>> = {
  'signed-out': SIGN_IN,
  unauthorized: SIGN_IN,
  'network-error': {
    zh: '现在连不上技能市场。',
    en: 'The skill market cannot be reached right now.',
  },
  forbidden: { zh: '你没有这个权限。', en: 'You do not have permission for that.' },
  'not-found': { zh: '市场里已经没有这个技能。', en: 'The market no longer has this skill.' },
  stale: {
    zh: '市场刚刚更新了这个技能，请再试一次。',
    en: 'The market has just updated this skill. Try again.',
  },
  'server-error': UNREADABLE,
  'invalid-response': UNREADABLE,
};

const INSTALL: ReadonlyMap<string, Bilingual> = new Map([
  [
    'hash-mismatch',
    {
      zh: '收到的技能和市场说明的不一样，没有安装。',
      en: 'The download does not match the market’s description, so it was not installed.',
    },
  ],
  [
    'bundle-invalid',
    { zh: '这个技能不完整，没有安装。', en: 'This skill is incomplete, so it was not installed.' },
  ],
  [
    'write-failed',
    { zh: '无法保存，请检查磁盘空间。', en: 'Could not save. Check the free disk space.' },
  ],
]);

/** Returns the text for a request that the market has not fulfilled. */
export function marketFailureText(kind: MarketFailureKind): Bilingual {
  return MARKET[kind];
}

export function installFailureText(reason: string): Bilingual {
  return INSTALL.get(reason) ?? LATER;
}

const TOO_LARGE: Bilingual = {
  zh: '技能太大：最多 50 个文件，每个 1 MB，一共 5 MB。',
  en: 'The skill is too large. It can have 50 files of up to 1 MB each, and 5 MB in total.',
};
const NOT_PLAIN: Bilingual = {
  zh: '这不是普通的 ZIP 压缩包，或者已经损坏。',
  en: 'This is not an ordinary ZIP file, or it is damaged.',
};
const NOT_DESCRIBED: Bilingual = {
  zh: 'SKILL.md 的开头没有写清技能的名称和说明。',
  en: 'SKILL.md must begin with the name and the description of the skill.',
};
const TOO_WORDY: Bilingual = {
  zh: 'SKILL.md 里技能的名称最多 80 个字，说明最多 300 个字。',
  en: 'In SKILL.md, the name can have up to 80 characters, and the description up to 300.',
};
const NOT_ALLOWED: Bilingual = {
  zh: '里面有技能不能带的文件',
  en: 'The ZIP file contains a file that is not allowed in a skill',
};

const IMPORT: Readonly<Record<ImportReason, Bilingual>> = {
  'source-not-file': NOT_PLAIN,
  'archive-corrupt': NOT_PLAIN,
  'unsupported-zip': NOT_PLAIN,
  'unsupported-compression': NOT_PLAIN,
  'checksum-mismatch': NOT_PLAIN,
  'encrypted-zip': NOT_PLAIN,
  'zip-too-large': TOO_LARGE,
  'too-many-entries': TOO_LARGE,
  'too-many-files': TOO_LARGE,
  'skill-md-too-large': TOO_LARGE,
  'file-too-large': TOO_LARGE,
  'expanded-too-large': TOO_LARGE,
  'missing-skill-md': {
    zh: '压缩包里没有 SKILL.md，或者它放得太深。',
    en: 'The ZIP file has no SKILL.md, or has it in too deep a folder.',
  },
  'missing-frontmatter': NOT_DESCRIBED,
  'invalid-yaml': NOT_DESCRIBED,
  'invalid-name': {
    zh: 'SKILL.md 里技能的名称只能用小写字母、数字和连字符，如 weekly-report。',
    en: 'In SKILL.md, the name can only have lowercase letters, digits and hyphens, such as weekly-report.',
  },
  'name-too-long': TOO_WORDY,
  'missing-description': NOT_DESCRIBED,
  'description-too-long': TOO_WORDY,
  'symbolic-link': NOT_ALLOWED,
  'duplicate-path': NOT_ALLOWED,
  'unsafe-path': NOT_ALLOWED,
  'resource-path': NOT_ALLOWED,
  'invalid-encoding': {
    zh: '技能只能带 UTF-8 编码的文本文件',
    en: 'A skill can only contain text files in UTF-8',
  },
};

/** Returns undefined for an import that succeeded or was cancelled. */
export function importText(result: LocalSkillImportResult): Bilingual | undefined {
  switch (result.kind) {
    case 'ok':
    case 'cancelled':
      return undefined;
    case 'conflict':
      return { zh: '你已经有同名的技能。', en: 'You already have a skill with this name.' };
    case 'failed':
      return LATER;
    case 'invalid': {
      const { zh, en } = IMPORT[result.reason];
      return result.path
        ? { zh: `${zh}：${result.path}`, en: `${en}: ${result.path}` }
        : { zh, en };
    }
  }
}
