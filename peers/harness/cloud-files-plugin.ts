/** The harness's hands on the person's cloud files: the app does there what it asks for. */
export interface CloudFilesPlugin {
  /** Does what the question says about a file that it names; answers in a line what came of it. */
  workOn(question: string, signal: AbortSignal): Promise<string | undefined>;
}

/** Such as "notes.txt", and no part of an address. */
const FILE_NAME = /(?<![\w/.@-])[\w-]+\.[a-z]{2,5}(?![\w/])/i;
/** Two texts in quotation marks: what is there, and what is to be there in its place. */
const QUOTED = /[“"「](.+?)[”"」]/g;

/** Nothing when the app keeps no files for the agent. */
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
      if (kind !== 'ok') return `${name}: ${kind}`;
      const [file] = files;
      if (!file) return `${name}: not-found`;
      const { id, path, sha256 } = file;
      const [[, oldText] = [], [, newText] = []] = question.matchAll(QUOTED);
      const done =
        newText === undefined
          ? await ask(signal, 'read', { scope, id })
          : await ask(signal, 'update', { scope, id, sha256, edits: [{ oldText, newText }] });
      return `${path}: ${done.text ?? done.kind}`;
    },
  };
}
