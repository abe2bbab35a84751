// Uses a running app from the terminal, where there is no display to use it on:
//   npx node peers/person/main.ts DATA_FOLDER text
//   npx node peers/person/main.ts DATA_FOLDER clicks LABEL
//   npx node peers/person/main.ts DATA_FOLDER types TEXT
//   npx node peers/person/main.ts DATA_FOLDER drops LABEL FILE…
//   npx node peers/person/main.ts DATA_FOLDER picture FILE.png
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createPerson } from './person.ts';

const [, , folder = '', act, value = '', ...files] = process.argv;
const person = createPerson(join(folder, 'browser'));

if (act === 'clicks') await person.clicks(value);
else if (act === 'types') await person.types(value);
else if (act === 'drops') await person.drops(value, ...files.map((path) => resolve(path)));
else if (act === 'picture') writeFileSync(value, await person.picture());
else console.log(await person.text());
