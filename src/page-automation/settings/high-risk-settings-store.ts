import type { Unsubscribe } from '../../common/signal.ts';
import {
  DEFAULT_HIGH_RISK_SETTINGS,
  type HighRiskSettings,
  parseHighRiskSettings,
  parseHighRiskSettingsPatch,
} from './high-risk-settings.ts';
import {
  createOwnerDocument,
  type OwnerSettingsOptions,
  toChangeResult,
} from './owner-document.ts';
import type { HighRiskSettingsResult } from './page-api.ts';

export interface HighRiskSettingsStore {
  /** Returns the defaults if no user is signed in. */
  get(): Promise<HighRiskSettings>;
  /** Returns the user's settings. Rejects if nobody is signed in, or they cannot be read now. */
  getStored(): Promise<HighRiskSettings>;
  /** Changes some of the settings. The patch is unchecked input from a page. */
  put(patch: unknown): Promise<HighRiskSettingsResult>;
  onChange(listener: () => void): Unsubscribe;
  ownerChanged(): void;
}

const SUBJECT = 'high-risk settings';

export function createHighRiskSettingsStore(options: OwnerSettingsOptions): HighRiskSettingsStore {
  const { owner, log } = options;
  const document = createOwnerDocument<HighRiskSettings>({
    ...options,
    name: 'high-risk',
    empty: DEFAULT_HIGH_RISK_SETTINGS,
    parse: ({ settings }) => parseHighRiskSettings(settings),
    serialize: (settings) => ({ settings }),
    wording: {
      subject: SUBJECT,
      unreadable: 'high-risk settings could not be read; using the defaults',
      movedAside: 'high-risk settings file was unreadable; moved aside, using the defaults',
    },
  });
  let loggedSummary = '';

  function note(settings: HighRiskSettings, signedIn: boolean): void {
    const summary = describeHighRiskSettings(settings) + (signedIn ? '' : ' owner=signed-out');
    if (summary !== loggedSummary) log(`high-risk settings in effect; ${summary}`);
    loggedSummary = summary;
  }

  return Object.freeze<HighRiskSettingsStore>({
    async get() {
      const signedIn = owner();
      const settings = signedIn ? await document.read(signedIn) : DEFAULT_HIGH_RISK_SETTINGS;
      note(settings, signedIn !== undefined);
      return settings;
    },
    getStored: () => document.mutate((settings) => ({ value: settings })),
    async put(given) {
      const patch = parseHighRiskSettingsPatch(given);
      if (!patch) return { ok: false, code: 'invalid-settings' };
      const change = document.mutate<HighRiskSettingsResult>((before) => {
        const settings = { ...before, ...patch };
        return { next: settings, value: { ok: true, settings } };
      });
      const result = await toChangeResult(change, log, `${SUBJECT} change`);
      if (result.ok) note(result.settings, true);
      return result;
    },
    onChange: document.onChange,
    ownerChanged: document.ownerChanged,
  });
}

function describeHighRiskSettings(settings: HighRiskSettings): string {
  const { confirm, confirmFormSubmitOnOperate, keywords } = settings;
  return `confirm=${onOff(confirm)} formSubmitOnOperate=${onOff(confirmFormSubmitOnOperate)} keywords=${keywords.length}`;
}

function onOff(on: boolean): string {
  return on ? 'on' : 'off';
}
