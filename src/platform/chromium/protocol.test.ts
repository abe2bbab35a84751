import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { ProtocolConnection } from './protocol.ts';

test('continues after a message that is too long', async () => {
  const input = new PassThrough();
  const { browser } = new ProtocolConnection(input, new PassThrough(), assert.ifError);
  const event = new Promise((resolve) => browser.on('Target.targetDestroyed', resolve));
  const part = Buffer.alloc(1024 * 1024, 'a');
  for (let size = 0; size < 600; size += 1) input.write(part);
  input.write('\0{"method":"Target.targetDestroyed","params":{"targetId":"view"}}\0');
  assert.deepEqual(await event, { targetId: 'view' });
});
