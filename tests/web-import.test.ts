import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { HOSTILE_PLUGIN, writeWebHome } from '../peers/harness/web-home.ts';
import { prepareApp } from './support/app.ts';
import { readText } from './support/folder.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { signedInData } from './support/signed-in-data.ts';
import { until } from './support/until.ts';

test('asks about the data of the web version before the first sign-in', async (t) => {
  const app = await prepareApp(t);
  writeWebHome(join(app.home, '.ravk'));
  app.start();
  await app.user.sees('发现网页版数据');
  await app.user.closesWindow();
  assert.equal(await app.ended(), 0);
  const decision = readText(app.directory, 'harness/.web-import-decision.json');
  assert.match(decision, /"decision":"skipped"/);
});

test('imports the data of the web version, and does not ask again', async (t) => {
  const app = await prepareApp(t, {}, await signedInData());
  const { user, directory, home, log } = app;
  const webHome = join(home, '.ravk');
  const desktopHome = join(directory, 'harness');
  writeWebHome(webHome);
  const before = contentsOf(webHome);

  app.start();
  await user.sees('1 个会话');
  await user.sees('2 个工作区');
  await user.sees(HOSTILE_PLUGIN);
  await user.clicks('导入并继续');
  await user.clicks('Trip to the lighthouse');
  await user.sees('When does the boat leave?');

  assert.deepEqual(contentsOf(webHome), before);
  assert.equal(
    readText(desktopHome, 'settings.yaml'),
    `# Chosen with care
llm-pi-ai:
    providers:
        zavro-gateway:
            timeout: 30   # seconds
startup: !!js  () => greet('Mei')
`,
  );
  const credentials = '# Keep these\nrefs:\n  NOTES: my-notes-key\n';
  assert.equal(readText(desktopHome, '.credentials.yaml'), credentials);
  const plugin = `profiles/web/node_modules/${HOSTILE_PLUGIN}/lib/index.js`;
  assert.equal(readText(desktopHome, plugin), readText(webHome, plugin));

  await app.quit();
  const twice = 'RAVK_GATEWAY_BROKER_TOKEN: a\nNOTES: b\nNOTES: c\n';
  writeFileSync(join(desktopHome, '.credentials.yaml'), twice);
  app.start();
  await user.sees(SIGNED_IN_TEXT);
  assert.equal(readText(desktopHome, '.credentials.yaml'), twice);
  await until('the log to say why', () => /credentials\.yaml is not valid YAML/.test(log()));
});

function contentsOf(folder: string): readonly string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => `${name} ${readText(parentPath, name)}`)
    .sort();
}
