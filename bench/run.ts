// Runs the benchmarks, each with a yardstick that is measured in the same run. The machine should
// be idle. `npm run bench start uploads` runs only these parts.
import { build } from '../scripts/build.ts';
import { measureAssistants } from './assistants.ts';
import { measureBackup } from './backup.ts';
import { measureBroker } from './broker.ts';
import { measureChrome } from './chrome.ts';
import { measureCloudSpace } from './cloud-space.ts';
import { measureConnectors } from './connectors.ts';
import { measureDiagnostics } from './diagnostics.ts';
import { measureFeishu } from './feishu.ts';
import { measureFileContents } from './file-contents.ts';
import { measureLibrary } from './library.ts';
import { measureMcpTools } from './mcp.ts';
import { measurePageResults } from './page-results.ts';
import { measurePages } from './pages.ts';
import { measurePlatform } from './platform.ts';
import { measureStart } from './start.ts';
import { measureUpdates } from './updates.ts';
import { measureUploads } from './uploads.ts';

const PARTS = new Map<string, () => void | Promise<void>>([
  ['platform', measurePlatform],
  ['start', measureStart],
  ['page-results', measurePageResults],
  ['backup', measureBackup],
  ['broker', measureBroker],
  ['mcp', measureMcpTools],
  ['connectors', measureConnectors],
  ['pages', measurePages],
  ['updates', measureUpdates],
  ['uploads', measureUploads],
  ['file-contents', measureFileContents],
  ['library', measureLibrary],
  ['cloud-space', measureCloudSpace],
  ['assistants', measureAssistants],
  ['feishu', measureFeishu],
  ['chrome', measureChrome],
  ['diagnostics', measureDiagnostics],
]);

const chosen = process.argv.slice(2);
const unknown = chosen.filter((name) => !PARTS.has(name));
if (unknown.length > 0) {
  console.error(
    `There is no "${unknown.join('", "')}". Choose from: ${[...PARTS.keys()].join(', ')}`,
  );
  process.exit(1);
}
await build();
for (const [name, measure] of PARTS) {
  if (chosen.length === 0 || chosen.includes(name)) await measure();
}
