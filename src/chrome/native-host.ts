// Started by Chrome for our extension: passes on what it and the app say to each other, once the two
// ends of the app's channel have proved that they know the secret of this run.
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
let proven = false;

const app = connect(String(address));
// The app has gone: Chrome tells the extension when this program has ended.
app.on('error', () => process.exit(1)).on('close', () => process.exit(0));
process.stdout.on('error', () => process.exit(0));
app.write(encodeFrame(hostHello(challenge, callerOrigin)));

const fromApp = new FrameDecoder(Number.POSITIVE_INFINITY);
app.on('data', (piece) => {
  for (const body of fromApp.push(piece)) {
    if (proven) passOn(body);
    else prove(parseJson(body.toString())?.value);
  }
});

/** Without it the app has never been started, or has ended. */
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
  proven = true;
  // By whole frames, since this program has a word of its own to say between them.
  const fromChrome = new FrameDecoder(CHROME_TO_NATIVE_LIMIT);
  process.stdin
    .on('end', () => app.end())
    .on('data', (piece) => {
      for (const body of fromChrome.push(piece)) app.write(addFrameHeader(body));
    });
}

function passOn(body: Buffer): void {
  if (body.length <= NATIVE_TO_CHROME_LIMIT) process.stdout.write(addFrameHeader(body));
  else app.write(encodeFrame({ type: 'host-dropped', size: body.length }));
}
