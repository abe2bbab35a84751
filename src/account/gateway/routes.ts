/** How the relay handles one kind of request. */
export interface GatewayRoute {
  /** Larger bodies are refused. GET requests have none. */
  readonly maxBodyBytes: number;
  /** True if errors are shown to the user, as sentences. Other errors are read by the agent. */
  readonly reword: boolean;
  readonly keepQuery: boolean;
  /** True if a response may cost the user credits. */
  readonly billed: boolean;
  /** True to send a request once more if a reused connection fails before the response. */
  readonly mayRepeat: boolean;
}

const MIB = 1024 * 1024;
const MAX_BODY_BYTES = 24 * MIB;
const OCR_MAX_BODY_BYTES = 100 * MIB;
const ASR_MAX_BODY_BYTES = 8 * MIB;

const MODEL_ROUTE: GatewayRoute = {
  maxBodyBytes: MAX_BODY_BYTES,
  reword: true,
  keepQuery: false,
  billed: true,
  mayRepeat: true,
};
const MODEL_LIST_ROUTE: GatewayRoute = { ...MODEL_ROUTE, billed: false };
const CHARGES_ROUTE: GatewayRoute = { ...MODEL_LIST_ROUTE, mayRepeat: false };
const USAGE_BREAKDOWN_ROUTE: GatewayRoute = {
  maxBodyBytes: 0,
  reword: false,
  keepQuery: true,
  billed: false,
  mayRepeat: true,
};
const toolRoute = (maxBodyBytes: number): GatewayRoute => ({
  maxBodyBytes,
  reword: false,
  keepQuery: false,
  billed: true,
  mayRepeat: false,
});

/** All requests that the relay forwards, by method and path. */
export const GATEWAY_ROUTES: ReadonlyMap<string, GatewayRoute> = new Map([
  ['POST /v1/chat/completions', MODEL_ROUTE],
  ['POST /v1/me/charges', CHARGES_ROUTE],
  ['GET /v1/models', MODEL_LIST_ROUTE],
  ['POST /v1/messages', MODEL_ROUTE],
  ['POST /v1/tools/search', toolRoute(MAX_BODY_BYTES)],
  ['POST /v1/tools/fetch', toolRoute(MAX_BODY_BYTES)],
  ['POST /v1/tools/ocr', toolRoute(OCR_MAX_BODY_BYTES)],
  ['POST /v1/tools/asr', toolRoute(ASR_MAX_BODY_BYTES)],
  ['POST /v1/tools/tts', toolRoute(MAX_BODY_BYTES)],
  ['GET /v1/me/usage/breakdown', USAGE_BREAKDOWN_ROUTE],
]);
