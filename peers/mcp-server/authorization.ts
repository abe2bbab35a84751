import { createHash, randomUUID } from 'node:crypto';
import type { Bilingual } from '../../src/common/language.ts';
import { issueAccessToken } from '../common/access-token.ts';
import { htmlPage, languageOf } from '../common/html-page.ts';
import type { Routes, StandInResponse } from '../common/stand-in.ts';
import { TEST_USERS, type TestUser } from '../common/test-users.ts';

export const TOKEN_ROUTE = 'POST /token';
export const REVOKE_ROUTE = 'POST /revoke';
const TOKEN_LIFETIME_SECONDS = 3600;
const SCOPES = ['read', 'write'];

interface Code {
  readonly clientId: unknown;
  readonly redirectUri: unknown;
  readonly challenge: unknown;
  readonly resource: string;
}

/** Creates the OAuth authorization server of a service. */
export function createAuthorization(): Routes {
  const codes = new Map<unknown, Code>();
  /** Refresh tokens that are used or revoked. */
  const spent = new Set<unknown>();
  /** There are no accounts here, so every grant belongs to this user. */
  const [user] = TEST_USERS as readonly [TestUser, ...TestUser[]];

  /**
   * The refresh token contains its client and resource, so that a grant stays valid when this
   * server restarts.
   */
  function issueTokens(clientId: unknown, resource: string): StandInResponse {
    const grant = [clientId, Buffer.from(resource).toString('base64url'), randomUUID()];
    return {
      body: {
        access_token: issueAccessToken(user, TOKEN_LIFETIME_SECONDS, resource),
        refresh_token: grant.join('.'),
        expires_in: TOKEN_LIFETIME_SECONDS,
        token_type: 'Bearer',
        scope: SCOPES.join(' '),
      },
    };
  }

  return {
    'GET /.well-known/oauth-authorization-server': ({ origin }) => ({
      body: {
        issuer: origin,
        authorization_endpoint: `${origin}/authorize`,
        token_endpoint: `${origin}/token`,
        revocation_endpoint: `${origin}/revoke`,
        registration_endpoint: `${origin}/register`,
        scopes_supported: SCOPES,
        code_challenge_methods_supported: ['S256'],
        authorization_response_iss_parameter_supported: true,
      },
    }),

    // Strict servers reject loopback redirects for web clients.
    'POST /register': ({ body }) =>
      body.application_type === 'native'
        ? { status: 201, body: { client_id: randomUUID(), redirect_uris: body.redirect_uris } }
        : { status: 400, body: { error: 'invalid_redirect_uri' } },

    'GET /authorize': ({ headers }) => ({ body: consentPage(headers['accept-language']) }),

    // Sent by the form of the sign-in page, and by tests.
    'POST /authorize': ({ path, origin, body }) => {
      const asked = new URL(path, origin).searchParams;
      const redirect = new URL(asked.get('redirect_uri') ?? '');
      redirect.searchParams.set('state', asked.get('state') ?? '');
      redirect.searchParams.set('iss', origin);
      if (body.decision === 'approve') {
        const code = randomUUID();
        codes.set(code, {
          clientId: asked.get('client_id'),
          redirectUri: asked.get('redirect_uri'),
          challenge: asked.get('code_challenge'),
          resource: asked.get('resource') ?? '',
        });
        redirect.searchParams.set('code', code);
      } else {
        redirect.searchParams.set('error', 'access_denied');
      }
      return { status: 303, headers: { location: redirect.href } };
    },

    [TOKEN_ROUTE]: ({ body }) => {
      if (body.grant_type === 'refresh_token') {
        const [clientId, resource = ''] = String(body.refresh_token).split('.');
        if (spent.has(body.refresh_token) || clientId !== body.client_id) return invalidGrant();
        spent.add(body.refresh_token);
        return issueTokens(clientId, Buffer.from(resource, 'base64url').toString());
      }
      const code = codes.get(body.code);
      codes.delete(body.code);
      const verifier = createHash('sha256').update(String(body.code_verifier)).digest('base64url');
      const valid =
        code?.clientId === body.client_id &&
        code?.redirectUri === body.redirect_uri &&
        code?.challenge === verifier &&
        code?.resource === body.resource;
      return code && valid ? issueTokens(code.clientId, code.resource) : invalidGrant();
    },

    [REVOKE_ROUTE]: ({ body }) => {
      spent.add(body.token);
      return {};
    },
  };
}

export function invalidGrant(orvaneError?: string): StandInResponse {
  return { status: 400, body: { error: 'invalid_grant', orvane_error: orvaneError } };
}

const TEXTS = {
  title: { zh: '允许使用你的笔记？', en: 'Share your notes?' },
  question: {
    zh: '这台电脑上的 Orvane AI 想要使用你在这里的内容。',
    en: 'Orvane AI on this computer would like to use what you keep here.',
  },
  approve: { zh: '允许', en: 'Allow' },
  deny: { zh: '拒绝', en: 'Don’t allow' },
} as const satisfies Record<string, Bilingual>;

function consentPage(accept: string | undefined): string {
  const language = languageOf(accept);
  return htmlPage(
    language,
    TEXTS.title[language],
    `<p>${TEXTS.question[language]}</p>
    <form method="post">
      <fieldset></fieldset>
      <button name="decision" value="approve">${TEXTS.approve[language]}</button>
      <button name="decision" value="deny" class="quiet">${TEXTS.deny[language]}</button>
    </form>`,
  );
}
