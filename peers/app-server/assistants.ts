import { randomUUID } from 'node:crypto';
import { unavailable } from '../common/faults.ts';
import type { Routes } from '../common/stand-in.ts';
import { forMembers, stateFor } from './part.ts';

/** As the app's list of them has it. */
export interface AssistantRecord {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  readonly skills: readonly { readonly marketId: string; readonly name: string }[];
  readonly materials: readonly {
    readonly kind: 'file' | 'folder';
    readonly nodeId: string;
    readonly name: string;
    readonly purpose: string;
  }[];
  readonly updatedAt: string;
  readonly contentUpdatedAt: string;
}

const LIST = 'GET /s/:slug/api/desk/assistants';

const SCENARIOS = {
  'assistants-unavailable': {
    about: 'the list of assistants cannot be read',
    on: LIST,
    answer: unavailable,
  },
  'assistants-refused': {
    about: 'the person may not see the assistants of the workspace',
    on: LIST,
    answer: { status: 403 },
  },
  'assistants-silent': {
    about: 'the list of assistants never comes',
    on: LIST,
    answer: 'silence',
  },
} as const;

/** What colleagues have taught their agents, and share. */
export function createAssistants() {
  const workspace = stateFor(() => {
    const records = new Map<string, AssistantRecord>();
    return {
      records,
      /** As a colleague would, by another app. */
      share(fields: Partial<AssistantRecord> & { readonly name: string }): AssistantRecord {
        const now = new Date().toISOString();
        const record: AssistantRecord = {
          id: randomUUID(),
          description: '',
          instructions: '',
          connectorIds: [],
          skills: [],
          materials: [],
          updatedAt: now,
          contentUpdatedAt: now,
          ...fields,
        };
        records.set(record.id, record);
        return record;
      },
    };
  });

  return {
    scenarios: SCENARIOS,
    routes: {
      [LIST]: forMembers(({ parameters: { slug = '' } }) => ({
        body: { assistants: [...workspace(slug).records.values()], canUpload: true },
      })),
    } satisfies Routes,
    workspace,
    /** For somebody who looks round. */
    addExamples(): void {
      const { share } = workspace('juniper');
      share({
        name: '报价助手',
        description: '按公司的规则准备报价单',
        instructions: '先问清数量和交货日期，再按价目表报价。',
      });
      share({
        name: 'Meeting notes',
        description: 'Turns a recording into decisions and tasks',
        instructions: 'List the decisions first, then the tasks with their owners.',
      });
    },
  };
}
