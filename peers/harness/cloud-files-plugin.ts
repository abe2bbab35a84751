import type { ToolResult } from './tool-results.ts';

/** The harness's access to the user's cloud files. The app does the work. */
export interface CloudFilesPlugin {
  /** Reads or edits the file that the question names. Returns undefined if it names none. */
  workOn(question: string, signal: AbortSignal): Promise<ToolResult | undefined>;
}

/** Matches a name such as "notes.txt", but no part of an address. */
const FILE_NAME = /(?<![\w/.@-])[\w-]+\.[a-z]{2,5}(?![\w/])/i;
/** Matches each quoted text. The first one is in the file, the second is to replace it. */
const QUOTED = /[“"「](.+?)[”"」]/g;

/** Returns undefined if the app offers no cloud files to the agent. */
export function createCloudFilesPlugin(
  environment: Readonly<Record<string, string | undefined>>,
): CloudFilesPlugin | undefined {
  const port = environment.RAVK_MY_FILES_PORT;
  const token = environment.RAVK_MY_FILES_TOKEN;
  if (!port || !token) return undefined;

  async function ask(signal: AbortSignal, action: string, values: object) {
    const response = await fetch(`http://127.0.0.1:${port}/v1/my-files`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ action, ...values }),
      signal,
    });
    return Object(await response.json());
  }

  return {
    async workOn(question, signal) {
      const [name] = FILE_NAME.exec(question) ?? [];
      if (!name) return undefined;
      const { kind, scope, files } = await ask(signal, 'find', { query: name });
      if (kind !== 'ok') return { tool: 'files', name, outcome: kind };
      const [file] = files;
      if (!file) return { tool: 'files', name, outcome: 'not-found' };
      const { id, path, sha256 } = file;
      const [[, oldText] = [], [, newText] = []] = question.matchAll(QUOTED);
      const done =
        newText === undefined
          ? await ask(signal, 'read', { scope, id })
          : await ask(signal, 'update', { scope, id, sha256, edits: [{ oldText, newText }] });
      return {
        tool: 'files',
        name: path,
        outcome: done.kind,
        ...(newText === undefined && { text: done.text }),
      };
    },
  };
}
