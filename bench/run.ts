// Each figure against its yardstick, from the same run. The machine should have nothing else to do.
import { build } from '../scripts/build.ts';
import { measureAnswers } from './answers.ts';
import { measureBackup } from './backup.ts';
import { measureBroker } from './broker.ts';
import { measureConnectors } from './connectors.ts';
import { measureDiagnostics } from './diagnostics.ts';
import { measureLibrary } from './library.ts';
import { measureTools } from './mcp.ts';
import { measurePages } from './pages.ts';
import { measurePlatform } from './platform.ts';
import { measureStart } from './start.ts';
import { measureUpdates } from './updates.ts';
import { measureUploads } from './uploads.ts';

await build();
const browserAlone = await measurePlatform();
await measureStart(browserAlone);
await measureAnswers();
await measureBackup();
await measureBroker();
await measureTools();
await measureConnectors();
await measurePages();
await measureUpdates();
await measureUploads();
await measureLibrary();
await measureDiagnostics();
