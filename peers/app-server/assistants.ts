import { randomUUID } from 'node:crypto';
import { disconnected, unavailable } from '../common/faults.ts';
import type { Routes, StandInResponse } from '../common/stand-in.ts';
import { fullName, type TestUser } from '../common/test-users.ts';
import type { createFiles } from './files.ts';
import type { createMarket } from './market.ts';
import { membersOnly, statePerKey } from './server-module.ts';

/** The part of an assistant that users edit. */
interface AssistantContent {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  /** The ids of the skills in the market. */
  readonly skills: readonly string[];
  readonly materials: readonly AssistantMaterial[];
}

interface AssistantMaterial {
  readonly kind: 'file' | 'folder';
  /** The id of the file or folder in Team Space. */
  readonly nodeId: string;
  readonly purpose: string;
}

export interface AssistantRecord extends AssistantContent {
  readonly id: string;
  readonly createdAt: string;
  readonly contentUpdatedAt: string;
  readonly contentUpdatedBy: ReturnType<typeof describe> | null;
  readonly lastUploadedBy: ReturnType<typeof describe> | null;
}

interface Neighbours {
  readonly files: Pick<ReturnType<typeof createFiles>, 'teamSpace'>;
  readonly market: Pick<ReturnType<typeof createMarket>, 'workspace'>;
}

const DESK = 'GET /s/:slug/api/desk/assistants';
const LIST = 'GET /s/:slug/api/assistants';
const CREATE = 'POST /s/:slug/api/assistants';
const READ = 'GET /s/:slug/api/assistants/:id';
const UPDATE = 'PUT /s/:slug/api/assistants/:id';

const SCENARIOS = {
  'assistants-unavailable': {
    about: 'the list of assistants cannot be read',
    on: DESK,
    response: unavailable,
  },
  'assistants-refused': {
    about: 'the user may not see the assistants of the workspace',
    on: DESK,
    response: { status: 403 },
  },
  'assistants-silent': {
    about: 'the list of assistants gets no response',
    on: DESK,
    response: 'silence',
  },
  'assistant-gone': {
    about: 'an assistant has been deleted in the workspace',
    on: [READ, UPDATE],
    response: { status: 404 },
  },
  'assistant-write-lost': {
    about: 'an assistant is created or changed, but the response never arrives',
    on: [CREATE, UPDATE],
    response: disconnected,
  },
  'assistant-write-unavailable': {
    about: 'an assistant cannot be created or changed',
    on: [CREATE, UPDATE],
    response: unavailable,
  },
} as const;

const EMPTY: AssistantContent = {
  name: '',
  description: '',
  instructions: '',
  connectorIds: [],
  skills: [],
  materials: [],
};

/** Creates the shared assistants of each workspace. */
export function createAssistants({ files, market }: Neighbours) {
  const workspace = statePerKey(() => {
    const records = new Map<string, AssistantRecord>();
    /** The assistants as they were at each version. */
    const versions = new Map<string, AssistantRecord>();

    function save(id: string, content: Partial<AssistantContent>, by?: TestUser): AssistantRecord {
      const user = by ? describe(by) : null;
      const now = new Date().toISOString();
      const record = {
        ...EMPTY,
        id,
        createdAt: now,
        lastUploadedBy: user,
        ...records.get(id),
        ...content,
        contentUpdatedAt: `${now} ${versions.size}`,
        contentUpdatedBy: user,
      };
      records.set(id, record);
      versions.set(record.contentUpdatedAt, record);
      return record;
    }

    return {
      records,
      versions,
      save,
      /** Adds an assistant as a colleague with another app would do. */
      share: (content: Partial<AssistantContent> & { readonly name: string }) =>
        save(randomUUID(), content),
    };
  });

  function describeForDesk(slug: string, record: AssistantRecord) {
    const { skills } = market.workspace(slug);
    const nodes = new Map(
      files
        .teamSpace(slug)
        .files()
        .map((node) => [node.id, node]),
    );
    return {
      ...record,
      skills: record.skills.flatMap((marketId) => {
        const name = skills.get(marketId)?.name;
        return name ? [{ marketId, name }] : [];
      }),
      materials: record.materials.flatMap((material) => {
        const name = nodes.get(material.nodeId)?.name;
        return name ? [{ ...material, name }] : [];
      }),
      updatedAt: record.contentUpdatedAt.split(' ')[0],
    };
  }

  /** Returns the content of an upload, or the response that rejects it. */
  function parseContent(
    slug: string,
    body: Readonly<Record<string, unknown>>,
  ): AssistantContent | StandInResponse {
    const content: AssistantContent = { ...EMPTY, ...body };
    const { skills } = market.workspace(slug);
    const nodes = new Set(
      files
        .teamSpace(slug)
        .files()
        .map(({ id }) => id),
    );
    const refused = (kind: string, id: string): StandInResponse => ({
      status: 400,
      body: { error: 'invalid_reference', reference: { kind, id } },
    });
    const skill = content.skills.find((id) => !skills.has(id));
    if (skill) return refused('skill', skill);
    const material = content.materials.find(({ nodeId }) => !nodes.has(nodeId));
    if (material) return refused('material', material.nodeId);
    const { name, description, instructions, connectorIds, materials } = content;
    return { name, description, instructions, connectorIds, skills: content.skills, materials };
  }

  return {
    scenarios: SCENARIOS,
    routes: {
      [DESK]: membersOnly(({ parameters: { slug = '' } }) => {
        const records = [...workspace(slug).records.values()];
        const assistants = records.map((record) => describeForDesk(slug, record));
        return { body: { assistants, canUpload: true } };
      }),
      [LIST]: membersOnly(({ parameters: { slug = '' } }) => ({
        body: { assistants: [...workspace(slug).records.values()] },
      })),
      [READ]: membersOnly(({ parameters: { slug = '', id = '' } }) => {
        const assistant = workspace(slug).records.get(id);
        return assistant ? { body: { assistant } } : { status: 404 };
      }),
      [CREATE]: membersOnly(({ parameters: { slug = '' }, body, user }) => {
        const content = parseContent(slug, body);
        if (!('name' in content)) return content;
        return {
          status: 201,
          body: { assistant: workspace(slug).save(randomUUID(), content, user) },
        };
      }),
      [UPDATE]: membersOnly(({ parameters: { slug = '', id = '' }, body, user }) => {
        const { records, versions, save } = workspace(slug);
        const assistant = records.get(id);
        if (!assistant) return { status: 404 };
        const { expectedUpdatedAt = assistant.contentUpdatedAt } = body;
        if (expectedUpdatedAt !== assistant.contentUpdatedAt) {
          const changedFields = changesSince(versions.get(String(expectedUpdatedAt)), assistant);
          return { status: 409, body: { error: 'assistant_changed', changedFields, assistant } };
        }
        const content = parseContent(slug, body);
        return 'name' in content ? { body: { assistant: save(id, content, user) } } : content;
      }),
    } satisfies Routes,
    workspace,
    /** Adds assistants for a new user to look at. */
    addExamples(): void {
      const { share } = workspace('juniper');
      const skills = [...market.workspace('juniper').skills.keys()];
      share({
        name: '报价助手',
        description: '按公司的规则准备报价单',
        instructions: '先问清数量和交货日期，再按价目表报价。',
        skills: skills.slice(0, 2),
      });
      share({
        name: 'Meeting notes',
        description: 'Turns a recording into decisions and tasks',
        instructions: 'List the decisions first, then the tasks with their owners.',
      });
    },
  };
}

function describe(user: TestUser) {
  return { id: user.id, name: fullName(user) };
}

function changesSince(
  before: AssistantContent = EMPTY,
  now: AssistantContent,
): readonly (keyof AssistantContent)[] {
  const names = Object.keys(EMPTY) as (keyof AssistantContent)[];
  return names.filter((name) => JSON.stringify(before[name]) !== JSON.stringify(now[name]));
}
