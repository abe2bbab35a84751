/**
 * The scenarios that `STANDIN_SCENARIO` can choose, also several at once:
 * `STANDIN_SCENARIO="late-launch-line=3000 ignore-sigterm"`.
 */
const SCENARIOS = {
  record: 'records each launch in the home: arguments, folder, environment, launch token',
  'no-launch-line': 'never prints its address',
  'late-launch-line': 'listens at once, but prints its address only after =MILLISECONDS',
  'launch-line-on-stderr': 'prints its address to stderr',
  'split-output': 'prints its address in pieces, one cut in the middle of a character',
  unavailable: 'responds with status 503 for =MILLISECONDS after it has printed its address',
  'port-taken': 'finds its port taken',
  'entry-failure': 'fails to start, but does not exit',
  'plugin-failure': 'reports a plugin that has not started',
  'boot-failure': 'its page fails to start',
  'page-lost': 'disconnects the first =TIMES requests for its page',
  'page-refused': 'responds with status 500 to the first =TIMES requests for its page',
  'stale-cookie': 'rejects its cookie at the first API request of a program',
  'exit-after-page': 'exits with =CODE after its page has been opened',
  'look-refused': 'its vision model has no credits left',
  'look-silent': 'its vision model never responds',
  'ignore-sigterm': 'does not exit on SIGTERM',
} as const;

export type ScenarioName = keyof typeof SCENARIOS;
/** The chosen scenarios with their numbers. The number is 0 if none is given. */
export type Scenarios = ReadonlyMap<ScenarioName, number>;

export function parseScenarios(text = ''): Scenarios {
  return new Map(
    text
      .split(/\s+/)
      .filter(Boolean)
      .map((word) => {
        const [name = '', number = '0'] = word.split('=');
        if (isScenarioName(name)) return [name, Number(number)];
        const known = Object.entries(SCENARIOS).map(([key, about]) => `${key} (${about})`);
        throw new Error(`no scenario "${name}". There are: ${known.join(', ')}`);
      }),
  );
}

function isScenarioName(name: string): name is ScenarioName {
  return Object.hasOwn(SCENARIOS, name);
}
