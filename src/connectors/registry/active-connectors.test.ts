import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BridgeTool } from '../../harness/index.ts';
import type { ConnectorController } from '../mcp/controller.ts';
import { type ControllerEvents, createActiveConnectors } from './active-connectors.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

const service = (id: string, mcpUrl = '') => ({ id, mcpUrl }) as ConnectorDescriptor;

test('publishes one tool per name, and finds the connector that has published it', () => {
  const events = new Map<string, ControllerEvents>();
  let tools: readonly BridgeTool[] = [];
  const activeConnectors = createActiveConnectors({
    build({ id }, controllerEvents) {
      events.set(id, controllerEvents);
      return { connectorId: id, retire() {} } as ConnectorController;
    },
    setTools(list) {
      tools = list;
    },
    onStatus() {},
  });
  const ownerOf = (name: string) => activeConnectors.ownerOf(name)?.connectorId;
  const tool = (name: string, description: string) => ({ name, description, inputSchema: {} });
  activeConnectors.replace([service('a'), service('a_b')]);
  assert.equal(ownerOf('a_b_x'), 'a');

  events.get('a_b')?.setTools([tool('a_b_x', 'of a_b'), tool('a_b_x', 'again')]);
  events.get('a')?.setTools([tool('a_b_x', 'of a'), tool('a_y', '')]);
  assert.deepEqual(tools, [tool('a_b_x', 'of a_b'), tool('a_y', '')]);
  assert.deepEqual([ownerOf('a_b_x'), ownerOf('a_y'), ownerOf('other')], ['a_b', 'a', undefined]);

  events.get('a_b')?.setTools([]);
  assert.deepEqual([tools[0]?.description, ownerOf('a_b_x')], ['of a', 'a']);
});

test('events a cancelled connect when the URL of the service changes in the meantime', () => {
  const activeConnectors = createActiveConnectors({
    build: () => ({ status: { kind: 'connecting' }, retire() {} }) as ConnectorController,
    setTools() {},
    onStatus() {},
  });
  activeConnectors.replace([service('a'), service('b')]);
  activeConnectors.merge([service('a', 'elsewhere'), service('b')]);
  const failures = ['a', 'b'].map((id) => activeConnectors.historyOf(id).connectFailure);
  assert.deepEqual(failures, ['cancelled', undefined]);
});
