import { text } from 'node:stream/consumers';
import { limitBody } from '../../common/limit-body.ts';
import {
  isFiniteNumber,
  isOneOf,
  isRecord,
  nonEmptyText,
  parseJson,
} from '../../common/records.ts';
import { type ModelProfile, type ReasoningEfforts, THINKING_LEVELS } from './connection.ts';
import { gatewayErrorCode } from './failures.ts';
import {
  describeUpstreamFailure,
  type GatewayAccess,
  requestFromGateway,
  requireFromGateway,
} from './upstream.ts';

/** How the last attempt to get the models ended. */
export type CatalogOutcome =
  | { readonly kind: 'not-pulled' }
  | { readonly kind: 'signed-out' }
  | { readonly kind: 'unreachable' }
  /** The user does not belong to the organization that the gateway serves. */
  | { readonly kind: 'not-member' }
  | { readonly kind: 'refused'; readonly status: number }
  | { readonly kind: 'empty' }
  | { readonly kind: 'ok'; readonly modelCount: number };

export interface ModelCatalog {
  readonly outcome: CatalogOutcome;
  /** Empty unless the outcome is "ok". */
  readonly models: readonly ModelProfile[];
}

export interface CatalogOptions extends GatewayAccess {
  readonly catalogTimeoutMs?: number;
}

const DEFAULT_CATALOG_TIMEOUT_MS = 10_000;
const THINKING_FORMATS = [
  'openai',
  'kestrova',
  'openrouter',
  'together',
  'baseten',
  'zai',
  'qwen',
  'chat-template',
  'qwen-chat-template',
  'string-thinking',
  'ant-ling',
] as const;

/** Requests the signed-in user's models from the gateway. Never rejects. */
export async function fetchModelCatalog(options: CatalogOptions): Promise<ModelCatalog> {
  const { gatewayBaseUrl, getAccessToken, log } = options;
  const { catalogTimeoutMs = DEFAULT_CATALOG_TIMEOUT_MS } = options;
  let token: string | null;
  try {
    token = await getAccessToken();
  } catch {
    log('[broker] the session could not provide an access token for the model catalog');
    return noModels({ kind: 'unreachable' });
  }

  try {
    const request = {
      method: 'GET',
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(catalogTimeoutMs),
      mayRepeat: true,
    };
    const response =
      token && (await requestFromGateway(token, options, `${gatewayBaseUrl}/v1/models`, request));
    if (!response) {
      log('[broker] nobody is signed in; the model catalog stays empty until someone is');
      return noModels({ kind: 'signed-out' });
    }
    const { statusCode: status = 0 } = await requireFromGateway(response);
    const body = await text(limitBody(response));
    if (status < 200 || status > 299) {
      const code = gatewayErrorCode(body);
      const reason = code ? ` (${code})` : '';
      log(`[broker] the Gateway refused the model catalog with status ${status}${reason}`);
      return noModels(catalogRefusal(status, code));
    }
    const catalog = parseJson(body);
    if (!catalog) throw new Error('the response is not JSON');
    const models = toModelCatalog(catalog.value);
    log(`[broker] pulled ${models.length} models from ${gatewayBaseUrl}/v1/models`);
    if (models.length === 0) return noModels({ kind: 'empty' });
    return { outcome: { kind: 'ok', modelCount: models.length }, models };
  } catch (error) {
    const reason = describeUpstreamFailure(error);
    log(
      `[broker] could not pull the model catalog from ${gatewayBaseUrl} (${reason}); the Gateway route will have no models this launch`,
    );
    return noModels({ kind: 'unreachable' });
  }
}

function noModels(outcome: CatalogOutcome): ModelCatalog {
  return { outcome, models: [] };
}

function catalogRefusal(status: number, code: string | undefined): CatalogOutcome {
  if (status >= 500) return { kind: 'unreachable' };
  if (status === 403 && code === 'not_organization_member') return { kind: 'not-member' };
  return { kind: 'refused', status };
}

export function toModelCatalog(body: unknown): readonly ModelProfile[] {
  const entries: readonly unknown[] = isRecord(body) && Array.isArray(body.data) ? body.data : [];
  return entries.flatMap((entry) =>
    isRecord(entry) && !isRecognitionOnly(entry.purposes) ? (toModelProfile(entry) ?? []) : [],
  );
}

/** Returns true if the model only reads images for a tool, and cannot hold a conversation. */
function isRecognitionOnly(purposes: unknown): boolean {
  if (!Array.isArray(purposes)) return false;
  const texts = purposes.filter((purpose) => typeof purpose === 'string');
  return texts.length > 0 && texts.every((purpose) => purpose === 'recognition');
}

function toModelProfile(entry: Readonly<Record<string, unknown>>): ModelProfile | undefined {
  const id = nonEmptyText(entry.id);
  if (!id) return undefined;
  const { typical_turn_credits: credits, thinking_format: thinkingFormat } = entry;
  return {
    id,
    name: nonEmptyText(entry.display_name),
    contextWindow: positiveInteger(entry.context_window),
    maxTokens: positiveInteger(entry.default_max_tokens),
    typicalTurnCredits: isFiniteNumber(credits) && credits >= 0 ? credits : undefined,
    reasoningEfforts: toReasoningEfforts(entry.reasoning_efforts),
    input: toInput(entry.input_modalities),
    compat: isOneOf(THINKING_FORMATS, thinkingFormat) ? { thinkingFormat } : undefined,
  };
}

function positiveInteger(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : undefined;
}

/** Returns undefined if thinking can only be switched off, because there is nothing to choose. */
function toReasoningEfforts(value: unknown): ReasoningEfforts | undefined {
  if (value === false) return false;
  if (!isRecord(value)) return undefined;
  const levels = THINKING_LEVELS.filter(
    (level) => nonEmptyText(value[level]) || (level === 'off' && value.off === null),
  );
  if (!levels.some((level) => level !== 'off')) return undefined;
  return Object.fromEntries(levels.map((level) => [level, value[level]]));
}

function toInput(value: unknown): ModelProfile['input'] {
  if (!Array.isArray(value)) return undefined;
  const known = value.filter((kind) => isOneOf(['text', 'image'], kind));
  return known.includes('text') ? [...new Set(known)] : undefined;
}
