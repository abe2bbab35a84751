/** What the agent is told, as one JSON object. */
export type MyFilesAiResult = { readonly kind: string } & Readonly<Record<string, unknown>>;
