import type { Home } from './home.ts';
import type { Message, Model } from './page/protocol.ts';

/** The way to the models: the app's relay on this machine, which knows who is signed in. */
export interface BrokerAccess {
  readonly port: string;
  readonly token: string;
  readonly models: readonly Model[];
}

/** Nothing when the app gave none: nobody is signed in, or there are no models. */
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

/** An answer that did not arrive whole. The message is for the person; empty when nobody gave one. */
export class IncompleteReplyError extends Error {}

/** The model's answer, piece by piece as it comes. Throws an `IncompleteReplyError` when it is not whole. */
export async function* askModel(
  { port, token }: BrokerAccess,
  model: string,
  messages: readonly Message[],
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

/** The relay writes its refusals for the person; what else comes back is not fit to be read. */
async function refusal(response: Response): Promise<string> {
  return response.headers.has('x-zavro-error-code') ? response.text() : '';
}
