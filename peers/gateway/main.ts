import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { readAccessToken } from '../common/access-token.ts';
import {
  isStreamed,
  type ResponseChunks,
  type Routes,
  type StandIn,
  type StandInRequest,
  type StandInResponse,
  startStandIn,
} from '../common/stand-in.ts';
import type { TestUser } from '../common/test-users.ts';
import { parseToolResult } from '../harness/tool-results.ts';
import { replyTo } from './conversation.ts';

/** The model gateway's stand-in. `node peers/gateway/main.ts` starts it alone, on port 3100. */
export const GATEWAY_NAME = 'orvane-gateway';
export type Gateway = StandIn<keyof typeof SCENARIOS>;

const MODELS = 'GET /v1/models';
const WORD_PAUSE_MS = 40;

const SCENARIOS = {
  upstream_unavailable: failure(502, 'upstream_unavailable', 'no model can be reached'),
  upstream_error: failure(502, 'upstream_error', 'the model failed'),
  upstream_invalid_response: failure(502, 'upstream_invalid_response', 'the model made no sense'),
  upstream_stream_interrupted: failure(502, 'upstream_stream_interrupted', 'the model broke off'),
  upstream_key_rejected: failure(502, 'upstream_key_rejected', 'the platform cannot pay'),
  policy_snapshot_unavailable: failure(503, 'policy_snapshot_unavailable', 'there are no rules'),
  policy_snapshot_expired: failure(503, 'policy_snapshot_expired', 'the rules are too old'),
  auth_service_unavailable: failure(
    503,
    'auth_service_unavailable',
    'the user cannot be identified',
  ),
  rate_limit_exceeded: failure(429, 'rate_limit_exceeded', 'the user asks too often'),
  not_organization_member: failure(
    403,
    'not_organization_member',
    'the user is a stranger',
    MODELS,
  ),
  invalid_token: failure(401, 'invalid_token', "the user's token has expired"),
  'web-page': {
    about: 'an HTML page in place of a response',
    on: '*',
    response: { status: 503, body: '<h1>Service unavailable</h1>' },
  },
  'no-models': { about: 'there are no models', on: MODELS, response: { body: { data: [] } } },
  slow: {
    about: 'a reply arrives with five words per second',
    on: '*',
    response: streamed(slowly),
  },
  half: {
    about: 'the connection is lost in the middle of a reply',
    on: '*',
    response: streamed(breakOff),
  },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

const CATALOG = {
  data: [
    {
      id: 'orvane-swift',
      display_name: 'Swift',
      context_window: 128_000,
      default_max_tokens: 8192,
      typical_turn_credits: 0.4,
      reasoning_efforts: false,
      input_modalities: ['text'],
    },
    {
      id: 'orvane-deep',
      display_name: 'Deep',
      context_window: 400_000,
      default_max_tokens: 32_768,
      typical_turn_credits: 3,
      reasoning_efforts: { off: null, low: 'low', medium: 'medium', high: 'high' },
      input_modalities: ['text', 'image'],
      thinking_format: 'openai',
    },
  ],
};

const ROUTES: Routes = {
  [MODELS]: signedIn(() => ({ body: CATALOG })),
  'POST /v1/chat/completions': signedIn(converse),
  'POST /v1/messages': signedIn(converse),
  'POST /v1/me/charges': signedIn(() => ({ body: { charges: [] } })),
  'POST /v1/tools/:tool': signedIn(() => billed({ results: [] })),
  'GET /v1/me/usage': signedIn(() => ({
    body: {
      billing_period: '2030-01',
      next_billing_period_starts_on: '2030-02-01',
      settled_microcredits: 412_500_000,
      user_quota_microcredits: 1_000_000_000,
      organization_exhausted: false,
    },
  })),
  'GET /v1/me/usage/breakdown': signedIn(() => ({ body: { days: [] } })),
};

export function startGateway({ port }: { readonly port?: number } = {}): Promise<Gateway> {
  return startStandIn({ name: GATEWAY_NAME, port, routes: ROUTES, scenarios: SCENARIOS });
}

function signedIn(handle: (user: TestUser, request: StandInRequest) => StandInResponse) {
  return (request: StandInRequest): StandInResponse => {
    const user = readAccessToken(request.bearer);
    if (!user) return { status: 401, body: { error: { code: 'invalid_token' } } };
    return handle(user, request);
  };
}

function converse(user: TestUser, { body }: StandInRequest): StandInResponse {
  const messages: readonly unknown[] = Array.isArray(body.messages) ? body.messages : [];
  const contentsOf = (wanted: string) =>
    messages
      .map((message) => Object(message))
      .filter(({ role }) => role === wanted)
      .map(({ content }) => String(content));
  const notes = contentsOf('system');
  const words = replyTo({
    user,
    questions: contentsOf('user'),
    instructions: notes.find((note) => !parseToolResult(note)),
    toolResults: notes.map(parseToolResult).filter((result) => result !== undefined),
  });
  if (body.stream) return billed(speak(words));
  return billed({ choices: [{ message: { role: 'assistant', content: words.join('') } }] });
}

function billed(body: NonNullable<StandInResponse['body']>): StandInResponse {
  const headers = { 'x-request-id': randomUUID(), 'x-zavro-charged-microcredits': '1200' };
  return { headers, body };
}

async function* speak(words: readonly string[]): AsyncGenerator<string> {
  for (const content of words) {
    yield `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
    await wait(WORD_PAUSE_MS);
  }
  yield 'data: [DONE]\n\n';
}

async function* slowly(events: ResponseChunks): ResponseChunks {
  for await (const event of events) {
    yield event;
    await wait(200 - WORD_PAUSE_MS);
  }
}

async function* breakOff(events: ResponseChunks): ResponseChunks {
  let words = 0;
  for await (const event of events) {
    yield event;
    words += 1;
    if (words === 3) throw new Error('The connection broke.');
  }
}

/** Returns the response of a scenario that changes how a reply is streamed. */
function streamed(change: typeof slowly) {
  return (real: StandInResponse) =>
    isStreamed(real.body) ? { ...real, body: change(real.body) } : real;
}

function failure(status: number, code: string, about: string, on = '*') {
  return { about, on, response: { status, body: { error: { code } } } };
}

if (import.meta.main) {
  const { origin } = await startGateway({ port: 3100 });
  console.log(`Gateway on ${origin}`);
}
