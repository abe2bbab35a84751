import type { Home } from './home.ts';
import type { Model } from './page/protocol.ts';

/** Where the app's local relay to the models listens. The relay knows who is signed in. */
export interface BrokerAccess {
  readonly port: string;
  readonly token: string;
  readonly models: readonly Model[];
}

/** Returns undefined if no user is signed in, or if there are no models. */
export function readBrokerAccess(
  environment: Readonly<Record<string, string | undefined>>,
  home: Home,
): BrokerAccess | undefined {
  const port = environment.RAVK_GATEWAY_BROKER_PORT;
  const token =
    home.credential('RAVK_GATEWAY_BROKER_TOKEN') ?? environment.RAVK_GATEWAY_BROKER_TOKEN;
  const models = environment.RAVK_GATEWAY_BROKER_MODELS;
  return port && token && models ? { port, token, models: JSON.parse(models) } : undefined;
}

/**
 * Thrown for a reply that was cut off. The message is for the user, and empty if no reason is
 * known.
 */
export class IncompleteReplyError extends Error {}

export interface ModelMessage {
  readonly role: 'system' | 'user' | 'assistant';
  readonly content: string;
}

/** Yields the model's reply in pieces. Throws an `IncompleteReplyError` if it is cut off. */
export async function* askModel(
  { port, token }: BrokerAccess,
  model: string,
  messages: readonly ModelMessage[],
  signal: AbortSignal,
): AsyncGenerator<string> {
  const response = await fetch(`http://127.0.0.1:${port}/v1/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({
      model,
      stream: true,
      messages: messages
        .filter(({ content }) => content !== '')
        .map(({ role, content }) => ({ role, content })),
    }),
    signal,
  }).catch(() => undefined);
  if (!response?.body) throw new IncompleteReplyError();
  if (!response.ok) throw new IncompleteReplyError(await refusal(response));

  let rest = '';
  for await (const text of response.body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      if (!line.startsWith('data:')) continue;
      const data = line.slice('data:'.length).trim();
      if (data === '[DONE]') return;
      const piece = JSON.parse(data).choices?.[0]?.delta?.content;
      if (piece) yield piece;
    }
  }
  throw new IncompleteReplyError();
}

/**
 * Returns the relay's own message, which is written for the user. Other error bodies are not
 * readable.
 */
async function refusal(response: Response): Promise<string> {
  return response.headers.has('x-zavro-error-code') ? response.text() : '';
}
