// Uses a running app from the terminal, where there is no display to use it on:
//   npx node peers/simulated-user/main.ts DATA_FOLDER text
//   npx node peers/simulated-user/main.ts DATA_FOLDER clicks LABEL
//   npx node peers/simulated-user/main.ts DATA_FOLDER menu
//   npx node peers/simulated-user/main.ts DATA_FOLDER types TEXT
//   npx node peers/simulated-user/main.ts DATA_FOLDER drops LABEL FILE…
//   npx node peers/simulated-user/main.ts DATA_FOLDER picture FILE.png
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createSimulatedUser } from './simulated-user.ts';

/** Tests are more patient, on busy machines. Who waits at a terminal for so long has mistyped a label. */
const PATIENCE_MS = 10_000;

const [, , folder = '', act, value = '', ...files] = process.argv;
const person = createSimulatedUser(join(folder, 'browser'));
const tooLate = setTimeout(giveUp, PATIENCE_MS);

if (act === 'clicks') await person.clicks(value);
else if (act === 'menu') await person.opensMenu();
else if (act === 'types') await person.types(value);
else if (act === 'drops') await person.drops(value, ...files.map((path) => resolve(path)));
else if (act === 'picture') writeFileSync(value, await person.picture());
else console.log(await person.text());
clearTimeout(tooLate);

async function giveUp(): Promise<void> {
  const seen = await person.text().catch(() => 'nothing: the app does not run, or has no window');
  console.error(`Nothing came of "${act} ${value}". In front:\n${seen}`);
  process.exit(1);
}
