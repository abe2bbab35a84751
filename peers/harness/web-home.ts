import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Session } from './page/protocol.ts';

/** A plugin whose name runs as a script in a page that does not escape it. */
export const HOSTILE_PLUGIN = '<img src=x onerror="document.body.remove()">';

const SESSION: Session = {
  id: 'lighthouse',
  title: 'Trip to the lighthouse',
  changed: Date.UTC(2026, 4, 1),
  messages: [{ role: 'user', content: 'When does the boat leave?' }],
};

const FILES: Readonly<Record<string, string>> = {
  'settings.yaml': `# Chosen with care
llm-pi-ai:
    providers:
        openai: { apiKey: !!js process.env.KEY }
        zavro-gateway:
            timeout: 30   # seconds
        local: { url: 'http://127.0.0.1:11434' }
startup: !!js  () => greet('Mei')
`,
  '.credentials.yaml': `# Keep these
RAVK_GATEWAY_BROKER_TOKEN: left-behind
refs:
  RAVK_GATEWAY_BROKER_TOKEN: left-behind-too
  NOTES: my-notes-key
`,
  'sessions/lighthouse/session.json': JSON.stringify(SESSION),
  'storages/workspace.json': JSON.stringify({
    unit: { name: 'workspace', version: 1 },
    tables: { workspaces: { one: { path: '/work/one' }, two: { path: '/work/two' } } },
    global: null,
  }),
  'profiles/web/package.json': JSON.stringify({
    dependencies: { '@kestrova-ai/ravk-base': '1.0.0', [HOSTILE_PLUGIN]: 'file:../my-plugin' },
  }),
  [`profiles/web/node_modules/${HOSTILE_PLUGIN}/lib/index.js`]: 'export default {};\n',
};

/**
 * Writes the home of a user who has used the harness in a browser before they installed the app.
 */
export function writeWebHome(folder: string): void {
  for (const [path, text] of Object.entries(FILES)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}
