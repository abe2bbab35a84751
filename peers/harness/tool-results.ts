/** What a tool of the agent found or did, for the model to write about. */
export type ToolResult =
  | {
      readonly tool: 'browser';
      readonly title: string;
      /** The first table of the page, row by row. */
      readonly rows?: readonly (readonly string[])[];
    }
  | { readonly tool: 'browser'; readonly error: string }
  | {
      readonly tool: 'files';
      readonly name: string;
      /** "ok", or the app's name of the problem. */
      readonly outcome: string;
      /** The file's content, if the user asked for no change. */
      readonly text?: string;
    };

const PREFIX = 'Tool result: ';

/** Returns the message that tells the model about a tool's result. */
export function toolResultMessage(result: ToolResult) {
  return { role: 'system', content: PREFIX + JSON.stringify(result) } as const;
}

/** Returns undefined for any other message. */
export function parseToolResult(content: string): ToolResult | undefined {
  return content.startsWith(PREFIX) ? JSON.parse(content.slice(PREFIX.length)) : undefined;
}
