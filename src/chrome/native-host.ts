// The native messaging host: Chrome starts it for our extension. It passes messages between the
// extension and the app, after both ends of the app's channel have proved that they know the secret
// of this run.
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { parseJson, parseJsonObject } from '../common/records.ts';
import {
  addFrameHeader,
  CHROME_TO_NATIVE_LIMIT,
  encodeFrame,
  FrameDecoder,
  NATIVE_TO_CHROME_LIMIT,
} from './link/frames.ts';
import { channelProof, createSecret, hostHello, isValidProof } from './link/handshake.ts';

const [, , callerOrigin] = process.argv;
const tokenFile = process.env.ORVANE_AI_CHROME_TOKEN_FILE ?? '';
const { address, secret } = readToken();
const challenge = createSecret();
let isAuthenticated = false;

const app = connect(String(address));
// When the app has gone, this process ends. Chrome then reports the disconnection to the extension.
app.on('error', () => process.exit(1)).on('close', () => process.exit(0));
process.stdout.on('error', () => process.exit(0));
app.write(encodeFrame(hostHello(challenge, callerOrigin)));

const fromApp = new FrameDecoder(Number.POSITIVE_INFINITY);
app.on('data', (piece) => {
  for (const body of fromApp.push(piece)) {
    if (isAuthenticated) forward(body);
    else prove(parseJson(body.toString())?.value);
  }
});

/** Returns the channel's address and secret. There is none while the app is not running. */
function readToken(): Record<string, unknown> {
  try {
    return parseJsonObject(readFileSync(tokenFile, 'utf8')) ?? {};
  } catch {
    process.exit(1);
  }
}

function prove(message: unknown): void {
  if (!isValidProof(message, String(secret), 'desk', challenge)) process.exit(1);
  const proof = channelProof(String(secret), 'host', String(Object(message).challenge));
  app.write(encodeFrame({ type: 'host-proof', proof }));
  isAuthenticated = true;
  // Forwards whole frames, because this process may have to add a message between them.
  const fromChrome = new FrameDecoder(CHROME_TO_NATIVE_LIMIT);
  process.stdin
    .on('end', () => app.end())
    .on('data', (piece) => {
      for (const body of fromChrome.push(piece)) app.write(addFrameHeader(body));
    });
}

function forward(body: Buffer): void {
  if (body.length <= NATIVE_TO_CHROME_LIMIT) process.stdout.write(addFrameHeader(body));
  else app.write(encodeFrame({ type: 'host-dropped', size: body.length }));
}
