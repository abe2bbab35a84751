import { isRecord, isText, nonEmptyText } from '../../common/records.ts';
import type { BridgeTool, ToolCallResult } from '../../harness/index.ts';

/** The tools in the result of a tools/list, under the names that the agent knows them by. */
export function bridgeTools(connectorId: string, result: unknown): readonly BridgeTool[] {
  return extractRawTools(result).map(({ name, ...tool }) => ({
    name: toolPrefix(connectorId) + name,
    ...tool,
  }));
}

/** The name of a tool as its server knows it. */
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
      inputSchema: isRecord(inputSchema) ? inputSchema : { type: 'object' },
    };
  });
}

export function toToolCallResult(result: unknown): ToolCallResult {
  return isRecord(result) && Array.isArray(result.content)
    ? { content: result.content, isError: result.isError === true }
    : failedToolCall('Upstream returned a malformed tool result.');
}

export function failedToolCall(text: string): ToolCallResult {
  return { content: [{ type: 'text', text }], isError: true };
}
