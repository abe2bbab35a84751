import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BridgeTool } from '../../harness/index.ts';
import type { ConnectorController } from '../mcp/controller.ts';
import { type ControllerEvents, createActiveConnectors } from './active-connectors.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

const service = (id: string, mcpUrl = '') => ({ id, mcpUrl }) as ConnectorDescriptor;

test('the agent has one tool of each name, and its call goes where that one comes from', () => {
  const reports = new Map<string, ControllerEvents>();
  let tools: readonly BridgeTool[] = [];
  const activeConnectors = createActiveConnectors({
    build({ id }, itsReports) {
      reports.set(id, itsReports);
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

  reports.get('a_b')?.setTools([tool('a_b_x', 'of a_b'), tool('a_b_x', 'again')]);
  reports.get('a')?.setTools([tool('a_b_x', 'of a'), tool('a_y', '')]);
  assert.deepEqual(tools, [tool('a_b_x', 'of a_b'), tool('a_y', '')]);
  assert.deepEqual([ownerOf('a_b_x'), ownerOf('a_y'), ownerOf('other')], ['a_b', 'a', undefined]);

  reports.get('a_b')?.setTools([]);
  assert.deepEqual([tools[0]?.description, ownerOf('a_b_x')], ['of a', 'a']);
});

test('whoever is signing in to a service that moves meanwhile learns that it was for nothing', () => {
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
