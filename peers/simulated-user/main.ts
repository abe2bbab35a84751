// Controls a running app from the terminal, for computers without a display:
//   npx node peers/simulated-user/main.ts DATA_FOLDER text
//   npx node peers/simulated-user/main.ts DATA_FOLDER clicks LABEL
//   npx node peers/simulated-user/main.ts DATA_FOLDER menu
//   npx node peers/simulated-user/main.ts DATA_FOLDER types TEXT
//   npx node peers/simulated-user/main.ts DATA_FOLDER drops LABEL FILE…
//   npx node peers/simulated-user/main.ts DATA_FOLDER picture FILE.png
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createSimulatedUser } from './simulated-user.ts';

/** Shorter than in tests: at a terminal, a long wait mostly means a mistyped label. */
const TIMEOUT_MS = 10_000;

const [, , folder = '', act, value = '', ...files] = process.argv;
const user = createSimulatedUser(join(folder, 'browser'));
const timeout = setTimeout(giveUp, TIMEOUT_MS);

if (act === 'clicks') await user.clicks(value);
else if (act === 'menu') await user.opensMenu();
else if (act === 'types') await user.types(value);
else if (act === 'drops') await user.drops(value, ...files.map((path) => resolve(path)));
else if (act === 'picture') writeFileSync(value, await user.picture());
else console.log(await user.text());
clearTimeout(timeout);

async function giveUp(): Promise<void> {
  const seen = await user.text().catch(() => '(nothing: the app is not running, or has no window)');
  console.error(`Could not do "${act} ${value}". The window shows:\n${seen}`);
  process.exit(1);
}
