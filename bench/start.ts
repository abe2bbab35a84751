// How long a person waits: for the window, for the agent's page, and for the app to be gone.
import { prepareApp, type TestedApp } from '../tests/support/app.ts';
import { say } from './say.ts';

/** When the page in the window was first painted, in milliseconds since 1970; nothing before that. */
const FIRST_PAINT = `(() => {
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return paint && performance.timeOrigin + paint.startTime;
})()`;

export async function measureStart(): Promise<void> {
  const endings: (() => unknown)[] = [];
  const owner = {
    after: (end: () => unknown) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    const app = await prepareApp(owner, { STANDIN_SCENARIO: 'ignore-sigterm' });
    app.start();
    await app.person.clicks('登录');
    await app.approveSignIn('mei');
    await app.person.sees('Mei Lin');
    const asked = Date.now();
    await app.quit();
    say('quit, agent ignores it', `${Date.now() - asked} ms`, 'less than 5000 ms');

    const healthy = await start(app, 'Mei Lin');
    say('start to the window', `${healthy.window} ms`, '');
    say('start to the agent’s page', `${healthy.text} ms`, '');
    await app.quit();

    for (const server of [app.authServer, app.appServer, app.gateway]) server.play('silent');
    const silent = await start(app, 'Mei Lin');
    say('window, servers silent', `${silent.window} ms`, `${healthy.window} ms with healthy ones`);
  } finally {
    for (const end of endings) await end();
  }
}

/** From the command to the first painted page, and to the page that shows the text. */
async function start(app: TestedApp, text: string) {
  const began = Date.now();
  app.start();
  let window: number | undefined;
  while (window === undefined) {
    const painted = await app.person.evaluate(FIRST_PAINT).catch(() => undefined);
    if (typeof painted === 'number') window = Math.round(painted) - began;
  }
  await app.person.sees(text);
  const painted = await app.person.evaluate(FIRST_PAINT);
  return { window, text: Math.round(Number(painted)) - began };
}

if (import.meta.main) await measureStart();
