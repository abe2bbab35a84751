/**
 * What the stand-in can be told to do by `STANDIN_SCENARIO`, several at once:
 * `STANDIN_SCENARIO="late-launch-line=3000 ignore-sigterm"`.
 */
const SCENARIOS = {
  record: 'notes each launch in the home: arguments, folder, environment, launch token',
  'no-launch-line': 'never says where it listens',
  'late-launch-line': 'answers at once, but says where it listens only after =MILLISECONDS',
  'launch-line-on-stderr': 'says it on the other stream',
  'split-output': 'says it in pieces, one cut in the middle of a character',
  unavailable: 'answers 503 for =MILLISECONDS from its launch line on',
  'port-taken': 'finds its port taken',
  'entry-failure': 'fails to start, and stays',
  'plugin-failure': 'reports a plugin that did not start',
  'boot-failure': 'its page fails to start',
  'page-lost': 'breaks off the first =TIMES that its page is opened',
  'stale-cookie': 'has forgotten its cookie at the first call to its API',
  'exit-after-page': 'leaves with exit code =CODE once its page was opened',
  'look-refused': 'its model for pictures has no credits left',
  'look-silent': 'its model for pictures never answers',
  'ignore-sigterm': 'does not leave when asked to',
} as const;

export type ScenarioName = keyof typeof SCENARIOS;
/** The chosen ones, each with its number; 0 without one. */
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
