import type { StandIn } from '../common/stand-in.ts';

/** One MCP service, with its tools and its access rule. */
export interface TestService {
  readonly name: string;
  readonly description: string;
  readonly tools: readonly TestTool[];
  /** "login" needs a sign-in to the app, "grant" a sign-in on the service's own page. */
  readonly access: 'open' | 'grant' | 'login';
}

export interface TestTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: Readonly<Record<string, unknown>>;
  readonly answer: (values: Readonly<Record<string, unknown>>) => string;
}

/** An entry of the workspace's catalog. */
export interface CatalogService {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly url: string;
  readonly kind: 'internal' | 'external';
  readonly timeoutSeconds?: number;
  readonly scopes?: readonly string[];
}

const NOTES = ['周一：给港口工作室回电话', 'Tuesday: water the juniper', '周三：准备季度报告'];

/** The services, by id. Those of the workspace run on a separate server. */
export const TEST_SERVICES: Readonly<
  Record<CatalogService['kind'], Readonly<Record<string, TestService>>>
> = {
  external: {
    notes: {
      name: 'Notes',
      description: 'A notebook that other people run',
      access: 'grant',
      tools: [
        {
          name: 'search',
          description: 'Finds notes by a word',
          inputSchema: textInput('word'),
          answer: ({ word }) =>
            NOTES.filter((note) => note.includes(String(word))).join('\n') || 'No note has it.',
        },
      ],
    },
    clock: {
      name: 'Clock',
      description: 'Tells the time to everybody',
      access: 'open',
      tools: [
        {
          name: 'now',
          description: 'The time',
          inputSchema: { type: 'object' },
          answer: () => new Date().toISOString(),
        },
      ],
    },
  },
  internal: {
    handbook: {
      name: 'Handbook',
      description: 'How Juniper Works works',
      access: 'login',
      tools: [
        {
          name: 'look_up',
          description: 'Reads the page on a topic',
          inputSchema: textInput('topic'),
          answer: ({ topic }) => `The handbook has nothing on ${topic} yet.`,
        },
      ],
    },
  },
};

/** Returns the workspace's catalog for services with these origins. */
export function createCatalogList(
  servers: Readonly<Record<CatalogService['kind'], Pick<StandIn, 'origin'>>>,
) {
  return (['internal', 'external'] as const).flatMap((kind) =>
    Object.entries(TEST_SERVICES[kind]).map(
      ([id, { name, description }]): CatalogService => ({
        id,
        name,
        description,
        url: `${servers[kind].origin}/${id}/mcp`,
        kind,
        ...(kind === 'internal' && { scopes: [`${id}:read`] }),
      }),
    ),
  );
}

function textInput(name: string) {
  return { type: 'object', properties: { [name]: { type: 'string' } }, required: [name] };
}
