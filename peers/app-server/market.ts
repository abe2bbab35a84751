import { createHash, randomUUID } from 'node:crypto';
import { stalled, unavailable } from '../common/faults.ts';
import type { Routes, StandInResponse } from '../common/stand-in.ts';
import { type MemberRequest, membersOnly, statePerKey } from './server-module.ts';

export interface MarketSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly category: string;
  /** The contents of the files, by path. */
  readonly files: Readonly<Record<string, string>>;
  /** True if the market writes the hash as "sha256:" and capital letters. */
  readonly writesHashInCapitals?: boolean;
}

const LIST = 'GET /s/:slug/api/skill-market';
const DETAIL = 'GET /s/:slug/api/skill-market/:id';
const GRANTS = 'POST /s/:slug/api/skill-market/:id/download-grants';
const BUNDLE = 'GET /s/:slug/api/skill-market/:id/bundles/:grant';

const SCENARIOS = {
  'market-unavailable': {
    about: 'the skill market cannot be read',
    on: LIST,
    response: unavailable,
  },
  'skill-altered': {
    about: 'a downloaded skill has one changed letter',
    on: BUNDLE,
    response: (real: StandInResponse): StandInResponse => ({
      ...real,
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(real.body).replace('# ', '* '),
    }),
  },
  'skill-stalled': {
    about: 'the download of a skill stops halfway',
    on: BUNDLE,
    response: stalled,
  },
} as const;

const SKILL_CATEGORIES = ['工艺', '质量', '生产', '财务', '订单', '通用'];
const PAGE_LENGTH = 50;
const GRANT_MS = 60_000;

/** Creates the skill market of each workspace. */
export function createMarket() {
  const workspace = statePerKey(() => {
    const skills = new Map<string, MarketSkill>();
    return {
      skills,
      /** Adds a skill, or a new version of the skill with the same id. */
      offer(skill: Partial<MarketSkill> & Pick<MarketSkill, 'name' | 'files'>): MarketSkill {
        const offered = { id: randomUUID(), description: '', category: '通用', ...skill };
        skills.set(offered.id, offered);
        return offered;
      },
    };
  });
  const grants = new Set<string>();

  const forSkill = (handle: (skill: MarketSkill, request: MemberRequest) => StandInResponse) =>
    membersOnly((request) => {
      const { slug = '', id = '' } = request.parameters;
      const skill = workspace(slug).skills.get(id);
      return skill ? handle(skill, request) : { status: 404, body: { error: 'not_found' } };
    });

  return {
    scenarios: SCENARIOS,
    routes: {
      [LIST]: membersOnly(({ path, parameters: { slug = '' } }) => {
        const { searchParams } = new URL(path, 'http://market');
        const words = searchParams.get('q') ?? '';
        const category = searchParams.get('category');
        const start = Number(searchParams.get('cursor') ?? 0);
        const end = start + Number(searchParams.get('limit') ?? PAGE_LENGTH);
        const found = [...workspace(slug).skills.values()].filter(
          (skill) =>
            (category === null || skill.category === category) &&
            `${skill.name} ${skill.description}`.toLowerCase().includes(words.toLowerCase()),
        );
        return {
          body: {
            items: found.slice(start, end).map(describe),
            categories: SKILL_CATEGORIES,
            nextCursor: end < found.length ? String(end) : null,
          },
        };
      }),
      [DETAIL]: forSkill((skill) => ({
        body: {
          item: describe(skill),
          files: Object.entries(skill.files).map(([path, text]) => ({
            path,
            byteSize: Buffer.byteLength(text),
          })),
        },
      })),
      [GRANTS]: forSkill((skill, { origin, body, path }) => {
        const contentHash = hashOf(skill);
        if (body.contentHash !== contentHash) return { status: 409 };
        const grant = randomUUID();
        grants.add(grant);
        const url = origin + path.replace('download-grants', `bundles/${grant}`);
        return {
          body: { contentHash, url, expiresAt: new Date(Date.now() + GRANT_MS).toISOString() },
        };
      }),
      [BUNDLE]: forSkill((skill, { parameters: { grant = '' } }) => {
        if (!grants.delete(grant)) return { status: 403 };
        const files = Object.entries(skill.files).map(([path, content]) => ({ path, content }));
        return { body: { contentHash: hashOf(skill), files } };
      }),
    } satisfies Routes,
    workspace,
    /** Adds skills for a new user to look at. */
    addExamples(): void {
      const { offer } = workspace('juniper');
      for (const { id, name, description, category, steps, reference } of EXAMPLES) {
        const skillMd = `---\nname: ${name}\ndescription: ${description}\n---\n# ${name}\n\n${steps}\n`;
        const files = { 'SKILL.md': skillMd, 'references/example.md': reference };
        offer({ id, name, description, category, files });
      }
    },
  };
}

/** With an ID that changes, a skill would be listed again after each start of the server. */
const EXAMPLES = [
  {
    id: '5b0d6c1e-2f64-4c0e-9a57-6d8f0c3b7a01',
    name: 'weekly-report',
    description: '把一周的记录整理成周报',
    category: '通用',
    steps: '先列出完成的工作，再写下周的计划。',
    reference: '本周完成：\n- 三份报价\n',
  },
  {
    id: '5b0d6c1e-2f64-4c0e-9a57-6d8f0c3b7a02',
    name: 'defect-analysis',
    description: 'Finds what defects have in common, and what to change first',
    category: '质量',
    steps: 'Group the defects by machine and shift. Name the largest group first.',
    reference: 'Machine 4, night shift: 12 of 15 defects.\n',
  },
  {
    id: '5b0d6c1e-2f64-4c0e-9a57-6d8f0c3b7a03',
    name: 'order-follow-up',
    description: '跟踪订单的交货日期，提前提醒',
    category: '订单',
    steps: '比较约定的日期和现在的进度，晚于约定时说明原因。',
    reference: '订单 1042：晚两天，等待材料。\n',
  },
] as const;

function describe(skill: MarketSkill) {
  const { id: skillId, name, description, category, files } = skill;
  const texts = Object.values(files);
  return {
    skillId,
    name,
    description,
    category,
    capabilities: [],
    contentHash: hashOf(skill),
    byteSize: texts.reduce((size, text) => size + Buffer.byteLength(text), 0),
    fileCount: texts.length,
    updatedAt: new Date().toISOString(),
  };
}

function hashOf({ files, writesHashInCapitals }: MarketSkill): string {
  const hash = createHash('sha256');
  for (const path of Object.keys(files).toSorted()) hash.update(`${path}\0${files[path]}\0`);
  const digits = hash.digest('hex');
  return writesHashInCapitals ? `sha256:${digits.toUpperCase()}` : digits;
}
