import type { Bilingual } from '../../../src/common/language.ts';
import type {
  StageFailure,
  UploadFailureReason,
  UploadPlan,
  UploadPlanItem,
} from '../../../src/skills/upload/records.ts';
import { fileFailureText } from './file-failures.ts';

const TOO_LARGE: Bilingual = {
  zh: '市场里的技能最多 50 个文件，每个 1 MB，一共 5 MB',
  en: 'The market accepts up to 50 files of 1 MB each, and 5 MB in total',
};
const NO_TEAM_SPACE: Bilingual = {
  zh: '暂时无法读取团队空间',
  en: 'Team Space cannot be read right now',
};
const COPIED: Bilingual = { zh: '资料会复制到团队空间', en: 'Will be copied to Team Space' };

/** Text for a large file in a folder of Team Space. */
const LEFT_OUT: Bilingual = {
  zh: '文件太大，同事只会得到文件夹里的其他文件',
  en: 'Too large, so your colleagues only get the other files in the folder',
};

/** Text before the names of the files in Team Space that an upload would replace. */
const OVERWRITTEN: Bilingual = {
  zh: '同事在团队空间里改过一些文件，上传会覆盖他们的改动：',
  en: 'Your upload will replace what colleagues have changed in Team Space: ',
};

/** The texts for the items of an upload plan. */
const PLAN_REASONS: Readonly<Record<UploadPlanItem['reason'], Bilingual>> = {
  create: { zh: '新建', en: 'New' },
  recreate: {
    zh: '工作区里的已被删除，会重新建立',
    en: 'Was deleted there, and will be created again',
  },
  update: { zh: '更新', en: 'Update' },
  'too-long': { zh: '太长，请缩短：', en: 'Too long. Shorten: ' },

  'own-published': { zh: '技能已在市场中', en: 'The skill is in the market' },
  'own-publish': { zh: '技能会发布到市场', en: 'The skill will be published in the market' },
  'own-update': { zh: '技能会在市场中更新', en: 'The skill will be updated in the market' },
  market: { zh: '来自市场的技能', en: 'A skill from the market' },
  'market-modified': {
    zh: '你改过这个市场技能，改动不会上传',
    en: 'Your changes to this market skill will not be uploaded',
  },
  'builtin-local-only': { zh: '这个技能不能分享', en: 'This skill cannot be shared' },
  missing: { zh: '找不到', en: 'Not found' },
  'package-layout': {
    zh: '只能有 SKILL.md，以及 references、scripts 和 assets 里的文件；文件名也要能在 Windows 上使用',
    en: 'Only SKILL.md and files in references, scripts and assets are allowed, with names that work on Windows',
  },
  'package-too-many-files': TOO_LARGE,
  'package-file-too-large': TOO_LARGE,
  'package-too-large': TOO_LARGE,
  'package-not-text': {
    zh: '市场只接受 UTF-8 编码的文本文件',
    en: 'The market accepts only text files in UTF-8',
  },
  'package-frontmatter': {
    zh: 'SKILL.md 的开头要有名称（最多 64 个字符）和说明（最多 300 个字）',
    en: 'SKILL.md must begin with a name (up to 64 characters) and a description (up to 300)',
  },
  'package-unreadable': { zh: '无法读取这个技能', en: 'This skill cannot be read' },

  'team-space': { zh: '在团队空间', en: 'In Team Space' },
  local: COPIED,
  'my-files': COPIED,
  'purpose-missing': { zh: '没有说明用途', en: 'Its purpose is missing' },
  'purpose-too-long': { zh: '用途太长，请缩短', en: 'Its purpose is too long' },
  'my-files-unavailable': {
    zh: '暂时无法读取我的资料',
    en: 'My Files cannot be read right now',
  },
  'team-space-unavailable': NO_TEAM_SPACE,
  'too-many-files': { zh: '文件太多，最多 500 个', en: 'More than 500 files' },
  'file-too-large': { zh: '有文件太大', en: 'A file is too large' },
  'quota-exceeded': { zh: '团队空间的容量不足', en: 'Team Space does not have enough storage' },

  'absolute-path': {
    zh: '说明里有这台电脑的路径',
    en: 'The instructions contain a path on this computer',
  },
};

const FAILURES: Partial<Readonly<Record<UploadFailureReason, Bilingual>>> = {
  forbidden: {
    zh: '你不能向这个工作区上传助手。',
    en: 'You do not have permission to upload assistants to this workspace.',
  },
  stale: {
    zh: '内容刚刚有变化，请重新确认。',
    en: 'Something has just changed. Check the list again.',
  },
  busy: { zh: '这个助手正在上传。', en: 'This assistant is already being uploaded.' },
  'skill-name-taken': {
    zh: '市场里已有同名的技能，请给你的换个名称。',
    en: 'The market already has a skill with this name. Rename yours.',
  },
  'invalid-reference': {
    zh: '有技能或资料已被删除，请重试。',
    en: 'A skill or material was deleted. Try again.',
  },
  'material-unreadable': { zh: '无法读取这份资料。', en: 'This material cannot be read.' },
  'assistant-gone': {
    zh: '同事刚刚删除了工作区里的这个助手。',
    en: 'A colleague has just deleted this assistant from your workspace.',
  },
  'quota-exceeded': { zh: '团队空间已满。', en: 'Team Space is full.' },
  'not-listed': {
    zh: '已经上传，但同事看不到这个助手。请检查：',
    en: 'It was uploaded, but your colleagues cannot see it. Check its ',
  },
};
const TOO_MANY_ASSISTANTS: Bilingual = {
  zh: '已经上传，但同事看不到：工作区最多显示 200 个助手。请先删除不需要的助手，再上传一次。',
  en: 'It was uploaded, but your colleagues cannot see it, because a workspace shows only 200 assistants. Delete one that nobody needs, then upload again.',
};

/** Text for a deleted skill or material, which a retry cannot upload. */
const GONE: Bilingual = {
  zh: '已被删除，请从助手中去掉。',
  en: 'was deleted. Remove it from the assistant.',
};

const FIELDS: ReadonlyMap<string, Bilingual> = new Map([
  ['name', { zh: '名称', en: 'name' }],
  ['description', { zh: '简介', en: 'description' }],
  ['instructions', { zh: '说明', en: 'instructions' }],
  ['connectorIds', { zh: '连接器', en: 'connectors' }],
  ['skills', { zh: '技能', en: 'skills' }],
  ['skillNames', { zh: '技能', en: 'skills' }],
  ['materials', { zh: '资料', en: 'materials' }],
]);

export function fieldName(field: string): Bilingual {
  return FIELDS.get(field) ?? { zh: field, en: field };
}

/** Appends the parts to the text as a list. */
export function withList(text: Bilingual, parts: readonly Bilingual[]): Bilingual {
  return {
    zh: text.zh + parts.map(({ zh }) => zh).join('、'),
    en: text.en + parts.map(({ en }) => en).join(', '),
  };
}

/** Returns the item's name, with the file that causes the problem, if there is one. */
export function planName(item: UploadPlanItem): string {
  switch (item.category) {
    case 'instruction':
      return item.excerpt;
    case 'skill':
      return item.detail ? `${item.name}/${item.detail}` : item.name;
    case 'material':
      return item.kind === 'folder' && item.file ? `${item.name}/${item.file}` : item.name;
    case 'target':
      return item.name;
  }
}

export function planText(item: UploadPlanItem): Bilingual {
  if (item.category === 'material' && item.status === 'warn') {
    const names = (item.overwritten ?? []).map((name) => ({ zh: name, en: name }));
    return item.reason === 'file-too-large' ? LEFT_OUT : withList(OVERWRITTEN, names);
  }
  const excess = (item.category === 'target' && item.excess) || [];
  const parts = excess.map(({ field, length, limit }) => {
    const { zh, en } = fieldName(field);
    return { zh: `${zh} ${length}/${limit}`, en: `${en} ${length}/${limit}` };
  });
  return withList(PLAN_REASONS[item.reason], parts);
}

/** Names the item that caused the failure, as the plan names it. */
export function stageFailureText(failure: StageFailure, { items }: UploadPlan): Bilingual {
  const { reason, reference, material, dropped } = failure;
  if (dropped === 'too-many') return TOO_MANY_ASSISTANTS;
  if (dropped) return withList(uploadFailureText(reason), [fieldName(dropped)]);
  const failed = items
    .filter((item) => item.category === 'skill' || item.category === 'material')
    .find((item) => {
      const ids = item.category === 'skill' ? [item.name, item.marketId] : [item.ref];
      return reference && ids.includes(reference.id);
    });
  const name = material ?? failed?.name;
  const isOthers = ['market', 'market-modified', 'team-space'].includes(failed?.reason ?? '');
  const { zh, en } = reason === 'invalid-reference' && isOthers ? GONE : uploadFailureText(reason);
  return name === undefined ? { zh, en } : { zh: `${name}：${zh}`, en: `${name}: ${en}` };
}

export function uploadFailureText(reason: UploadFailureReason): Bilingual {
  return FAILURES[reason] ?? fileFailureText(reason);
}
