import { randomUUID } from 'node:crypto';
import type { Handler } from './api.ts';
import type { AssistantStore } from './assistants.ts';
import type { BrowserPlugin } from './browser-plugin.ts';
import type { CloudFilesPlugin } from './cloud-files-plugin.ts';
import { askModel, type BrokerAccess, IncompleteReplyError, type ModelMessage } from './gateway.ts';
import type { Home } from './home.ts';
import { type AssistantInUse, type Message, type ReplyPart, STEP_PREFIX } from './page/protocol.ts';
import { type ToolResult, toolResultMessage } from './tool-results.ts';

/** Matches an address in a question. The agent opens it first. */
const ADDRESS = /https?:\/\/[^\s，。？！]+/;
/** An app that is killed loses at most this much of a reply. */
const SAVE_INTERVAL_MS = 1000;

interface RepliesOptions {
  readonly home: Home;
  readonly assistants: AssistantStore;
  readonly broker: BrokerAccess | undefined;
  readonly browser: Promise<BrowserPlugin | undefined>;
  readonly files: CloudFilesPlugin | undefined;
}

/** Answers the user's questions, and keeps each conversation in the home. */
export function createReplies({ home, assistants, broker, browser, files }: RepliesOptions) {
  /** Controllers that abort unfinished replies, by the ID of the conversation. */
  const writing = new Map<string, AbortController>();
  /** The conversations whose web pages are open. */
  const browsing = new Set<string>();
  /** The conversation that the page shows. */
  let shown: unknown;

  const ask: Handler = async (question, response) => {
    const { session: id, model, text, assistant: assistantId } = question;
    const known = typeof id === 'string' ? home.session(id) : undefined;
    const messages = withQuestion(known?.messages ?? [], text);
    if (!broker || typeof model !== 'string' || messages.length === 0) return undefined;

    const assistant = known ? known.assistant : assistants.use(assistantId);
    const session = {
      id: known?.id ?? randomUUID(),
      title: known?.title ?? titleOf(messages),
      ...(assistant && { assistant }),
    };
    let reply: Message = { role: 'assistant', content: '', interrupted: true };
    let savedAt = 0;
    const save = () => {
      savedAt = Date.now();
      const isEmpty = reply.content === '' && !reply.interrupted && reply.failure === undefined;
      const all = isEmpty ? messages : [...messages, reply];
      home.saveSession({ ...session, changed: savedAt, messages: all });
    };
    save();

    response.writeHead(200, {
      'content-type': 'application/x-ndjson',
      'cache-control': 'no-store',
    });
    const send = (part: ReplyPart) => response.write(`${JSON.stringify(part)}\n`);
    const write = (piece: string) => {
      reply = { ...reply, content: reply.content + piece };
      send({ kind: 'text', text: piece });
      if (Date.now() - savedAt > SAVE_INTERVAL_MS) save();
    };
    send({ kind: 'session', session });
    const stopping = new AbortController();
    const { signal } = stopping;
    writing.set(session.id, stopping);
    response.on('close', () => stopping.abort());

    const turn = { session, number: messages.length };
    const pages = await browser;
    const lastQuestion = messages.at(-1)?.content ?? '';
    const results: ToolResult[] = [];
    const add = (result: ToolResult) => {
      results.push(result);
      write(`${STEP_PREFIX}${describeResult(result)}\n\n`);
    };
    try {
      const [address] = ADDRESS.exec(lastQuestion) ?? [];
      if (address && pages) {
        browsing.add(session.id);
        add(await pages.open(turn, address, signal));
      }
      const file = await files?.workOn(lastQuestion, signal);
      if (file) add(file);
      const request = [
        ...instructionsOf(assistant),
        ...messages,
        ...results.map(toolResultMessage),
      ];
      for await (const piece of askModel(broker, model, request, signal)) write(piece);
    } catch (error) {
      if (!signal.aborted) {
        const failure = error instanceof IncompleteReplyError ? error.message : '';
        reply = { ...reply, failure };
        send({ kind: 'failure', message: failure });
      }
    }
    // A page that has gone, and an app that quits, leave the reply interrupted.
    if (!signal.aborted || signal.reason === STOPPED) {
      const { interrupted, ...complete } = reply;
      reply = complete;
    }
    save();
    writing.delete(session.id);
    await pages?.turnEnded(turn).catch(() => {});
    await closePages();
    response.end();
  };

  /** Closes the web pages of every conversation that the user has left and that has its reply. */
  async function closePages(): Promise<void> {
    const pages = await browser;
    for (const id of browsing) {
      if (id === shown || writing.has(id)) continue;
      browsing.delete(id);
      await pages?.sessionEnded(id).catch(() => {});
    }
  }

  const stop: Handler = ({ session }) => {
    writing.get(String(session))?.abort(STOPPED);
    return {};
  };

  const show: Handler = async ({ session }) => {
    shown = session;
    await closePages();
    return {};
  };

  return { ask, stop, show };
}

const STOPPED = 'The user has stopped the reply.';

/** Without a new question, returns the messages up to the last one, to ask it again. */
function withQuestion(messages: readonly Message[], text: unknown): readonly Message[] {
  if (typeof text === 'string') return [...messages, { role: 'user', content: text }];
  return messages.slice(0, messages.findLastIndex(({ role }) => role === 'user') + 1);
}

/** Returns the first line of the first question, without the address of a web page. */
function titleOf([question]: readonly Message[]): string {
  const [line = ''] = question?.content.trim().split('\n') ?? [];
  return (line.replace(ADDRESS, '').trim() || line).slice(0, 200);
}

function instructionsOf(assistant: AssistantInUse | undefined): readonly ModelMessage[] {
  return assistant ? [{ role: 'system', content: assistant.instructions }] : [];
}

function describeResult(result: ToolResult): string {
  if (result.tool === 'files') return result.name;
  return 'title' in result ? result.title : result.error;
}
