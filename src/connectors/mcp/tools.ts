import { isRecord, isText, nonEmptyText } from '../../common/records.ts';
import type { BridgeTool, ToolCallResult } from '../../harness/index.ts';

/** Returns the tools in the result of "tools/list", with the connector's id as a prefix. */
export function bridgeTools(connectorId: string, result: unknown): readonly BridgeTool[] {
  return extractRawTools(result).map(({ name, ...tool }) => ({
    name: toolPrefix(connectorId) + name,
    ...tool,
  }));
}

/** Returns a tool's name without the connector's prefix. */
export function upstreamName(connectorId: string, name: string): string {
  const prefix = toolPrefix(connectorId);
  return name.startsWith(prefix) ? name.slice(prefix.length) : name;
}

function toolPrefix(connectorId: string): string {
  return `${connectorId}_`;
}

function extractRawTools(result: unknown): readonly BridgeTool[] {
  const tools: unknown = isRecord(result) ? result.tools : undefined;
  if (!Array.isArray(tools)) return [];
  return tools.filter(isRecord).flatMap((tool) => {
    const name = nonEmptyText(tool.name);
    if (!name) return [];
    const { description, inputSchema } = tool;
    return {
      name,
      ...(isText(description) && { description }),
      inputSchema: objectSchema(inputSchema),
    };
  });
}

/** Deeper than any real schema, and far below the depth at which `JSON.stringify` fails. */
const MAX_SCHEMA_DEPTH = 100;

/**
 * Returns a schema that the harness accepts. It gets the tools of all connectors in one list, so a
 * single invalid schema would make it refuse all of them.
 */
function objectSchema(schema: unknown): BridgeTool['inputSchema'] {
  if (!isRecord(schema) || isDeeper(schema, MAX_SCHEMA_DEPTH)) return { type: 'object' };
  const { properties, required, ...others } = schema;
  return {
    ...others,
    type: 'object',
    ...(isRecord(properties) && {
      properties: Object.fromEntries(
        Object.entries(properties)
          // The schema false allows no value at all.
          .filter(([, value]) => value !== false)
          // The schema true allows every value, but not every client can read it.
          .map(([name, value]) => [name, isRecord(value) ? value : {}]),
      ),
    }),
    ...(Array.isArray(required) && { required: required.filter(isText) }),
  };
}

function isDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((inner) => isDeeper(inner, levels - 1));
}

export function toToolCallResult(result: unknown): ToolCallResult {
  const { content, structuredContent, isError } = isRecord(result) ? result : {};
  // Some tools return only structured data, which the agent would not see.
  const items =
    isRecord(structuredContent) && !(Array.isArray(content) && content.length > 0)
      ? [{ type: 'text', text: JSON.stringify(structuredContent) }]
      : content;
  return Array.isArray(items)
    ? { content: items, isError: isError === true }
    : failedToolCall('Upstream returned a malformed tool result.');
}

export function failedToolCall(text: string): ToolCallResult {
  return { content: [{ type: 'text', text }], isError: true };
}
