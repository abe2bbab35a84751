import { errorClassOf, errorCode } from '../common/errors.ts';
import { isCount, isRecord } from '../common/records.ts';
import {
  type AgentBrowserLog,
  DEFAULT_HIGH_RISK_KEYWORDS,
  decideSiteAccess,
  type HighRiskSettingsStore,
  parseHighRiskKeywords,
  parseSiteRule,
  type SiteRule,
  type SiteRuleStore,
  siteHostOf,
} from '../page-automation/index.ts';
import type { ChromeConnection, ChromeConnections } from './connection.ts';

/** The website rules and high-risk words that the user keeps in the extension. */
export interface ExtensionSiteSettings {
  readonly rules: readonly SiteRule[];
  readonly keywords: readonly string[];
}

interface ExtensionSafetySnapshot {
  readonly settings: ExtensionSiteSettings;
  /** True if the extension has taken over the app's own rules. */
  readonly migrated: boolean;
}

export interface ExtensionSafetySettings {
  readonly siteRules: Pick<SiteRuleStore, 'decide'> & {
    trust(hostname: string, sessionId: string): Promise<SiteRule | undefined>;
  };
  readonly highRisk: Pick<HighRiskSettingsStore, 'get'>;
  dispose(): void;
}

export interface ExtensionSafetyOptions {
  readonly connections: ChromeConnections;
  readonly siteRules: Pick<SiteRuleStore, 'listStored' | 'decide' | 'trust' | 'onChange'>;
  readonly highRisk: Pick<HighRiskSettingsStore, 'get' | 'getStored'>;
  readonly signedIn: () => boolean;
  readonly log: AgentBrowserLog;
}

/** State of the extension's settings on one connection. */
interface SettingsState {
  /** True if the extension does not share its settings. */
  unsupported: boolean;
  snapshot: ExtensionSafetySnapshot | undefined;
  loading: Promise<void> | undefined;
  migrating: Promise<void> | undefined;
  /**
   * True if the migration failed or waits for a sign-in. A change of the app's rules, which a
   * sign-in causes, too, starts it again.
   */
  isMigrationDeferred: boolean;
}

const REQUEST_MS = 5000;

/**
 * Combines the safety settings of the app and the extension. In Chrome, the extension's rules and
 * high-risk words apply, also if it has no rules. The app's own apply only while the extension does not
 * share its settings. The app alone decides whether questions are asked at all.
 */
export function createExtensionSafetySettings(
  options: ExtensionSafetyOptions,
): ExtensionSafetySettings {
  const { connections, siteRules, highRisk, signedIn, log } = options;
  const known = new WeakMap<ChromeConnection, SettingsState>();

  function settingsStateOf(connection: ChromeConnection): SettingsState {
    const existing = known.get(connection);
    if (existing) return existing;
    const shared: SettingsState = {
      unsupported: false,
      snapshot: undefined,
      loading: undefined,
      migrating: undefined,
      isMigrationDeferred: false,
    };
    known.set(connection, shared);
    connection.onEvent(({ name, data }) => {
      const snapshot = name === 'settings.changed' ? parseSnapshot(data) : undefined;
      if (!snapshot) return;
      shared.snapshot = snapshot;
      log(`extension safety settings changed; ${sizeOf(snapshot.settings)}`);
    });
    return shared;
  }

  const ask = (connection: ChromeConnection, method: string, parameters: object) =>
    connection.request(method, { ...parameters }, AbortSignal.timeout(REQUEST_MS));

  async function load(connection: ChromeConnection, shared: SettingsState): Promise<void> {
    try {
      const snapshot = parseSnapshot(await ask(connection, 'settings.get', {}));
      if (!snapshot)
        throw new Error('the extension answered the settings read with something else');
      // A change that arrived meanwhile is newer.
      shared.snapshot ??= snapshot;
      const { settings, migrated } = snapshot;
      log(
        `using the extension's safety settings; ${sizeOf(settings)} migrated=${migrated ? 'yes' : 'no'}`,
      );
    } catch (error) {
      shared.unsupported = errorCode(error) === 'unknown-method';
      if (shared.unsupported) {
        log("the extension does not share its safety settings; Desk's own rules apply");
      } else {
        const what =
          "reading the extension's safety settings failed; Desk's own rules apply for now";
        log(what, errorClassOf(error));
      }
    }
  }

  async function migrate(connection: ChromeConnection, shared: SettingsState): Promise<void> {
    if (!shared.snapshot || shared.snapshot.migrated || shared.unsupported) return;
    if (!signedIn()) {
      shared.isMigrationDeferred = true;
      log('Desk website rules not migrated to the extension yet: nobody is signed in');
      return;
    }
    try {
      // The extension takes them over only once, so defaults must not take their place.
      const [rules, { keywords }] = await Promise.all([
        siteRules.listStored(),
        highRisk.getStored(),
      ]);
      const answer = await ask(connection, 'settings.migrate', { rules, keywords });
      const snapshot = parseSnapshot(answer);
      if (!snapshot) throw new Error('the extension answered the migration with something else');
      shared.snapshot = { ...snapshot, migrated: true };
      log(describeMigration(answer, rules.length));
    } catch (error) {
      shared.unsupported = errorCode(error) === 'unknown-method';
      shared.isMigrationDeferred = !shared.unsupported;
      if (shared.unsupported) {
        log("the extension cannot take Desk's website rules; Desk's own rules apply");
      } else {
        log('migrating Desk website rules to the extension failed', errorClassOf(error));
      }
    }
  }

  /** Starts the migration, or returns the promise of the one that is running. */
  function migrateOnce(
    connection: ChromeConnection,
    shared: SettingsState,
    retries: boolean,
  ): Promise<void> {
    if (shared.migrating) return shared.migrating;
    if (shared.isMigrationDeferred && !retries) return Promise.resolve();
    shared.isMigrationDeferred = false;
    shared.migrating = migrate(connection, shared).finally(() => {
      shared.migrating = undefined;
    });
    return shared.migrating;
  }

  /** Returns the extension's settings, or undefined if the app's own settings apply. */
  async function currentExtensionSettings(
    connection = connections.current(),
  ): Promise<{ connection: ChromeConnection; settings: ExtensionSiteSettings } | undefined> {
    if (!connection || connection.closed) return undefined;
    const shared = settingsStateOf(connection);
    if (!shared.unsupported && !shared.snapshot) {
      shared.loading ??= load(connection, shared).finally(() => {
        shared.loading = undefined;
      });
      await shared.loading;
    }
    if (shared.snapshot && !shared.snapshot.migrated) {
      await migrateOnce(connection, shared, false);
    }
    if (shared.unsupported || !shared.snapshot) return undefined;
    return { connection, settings: shared.snapshot.settings };
  }

  const stops = [
    connections.onConnection((connection) => void currentExtensionSettings(connection)),
    siteRules.onChange(() => {
      const connection = connections.current();
      if (connection && !connection.closed)
        void migrateOnce(connection, settingsStateOf(connection), true);
    }),
  ];
  void currentExtensionSettings();

  return Object.freeze<ExtensionSafetySettings>({
    siteRules: {
      async decide(hostname, access) {
        const shared = await currentExtensionSettings();
        if (!shared) return siteRules.decide(hostname, access);
        const decision = decideSiteAccess(shared.settings.rules, hostname, access);
        return decision.kind === 'deny' ? { ...decision, place: 'chrome-extension' } : decision;
      },
      async trust(hostname, sessionId) {
        const shared = await currentExtensionSettings();
        if (!shared) return siteRules.trust(hostname, sessionId);
        const { connection } = shared;
        const host = siteHostOf(hostname);
        const answer = await ask(connection, 'settings.trust', { host, sessionId });
        const state = settingsStateOf(connection);
        const snapshot = parseSnapshot(answer);
        if (snapshot) {
          const migrated = snapshot.migrated || state.snapshot?.migrated === true;
          state.snapshot = { ...snapshot, migrated };
        }
        return parseSiteRule(Object(answer).rule);
      },
    },
    highRisk: {
      async get() {
        const [own, shared] = await Promise.all([highRisk.get(), currentExtensionSettings()]);
        return shared ? { ...own, keywords: shared.settings.keywords } : own;
      },
    },
    dispose() {
      for (const stop of stops) stop();
    },
  });
}

function parseSnapshot(value: unknown): ExtensionSafetySnapshot | undefined {
  if (!isRecord(value) || !isRecord(value.settings)) return undefined;
  const { rules, keywords } = value.settings;
  const readable = Array.isArray(rules) ? rules.map(parseSiteRule) : [];
  const byPattern = new Map<string, SiteRule>();
  // The first of two rules for the same pattern applies.
  for (const rule of readable) {
    if (rule && !byPattern.has(rule.pattern)) byPattern.set(rule.pattern, rule);
  }
  return {
    settings: {
      rules: [...byPattern.values()],
      keywords: parseHighRiskKeywords(keywords) ?? DEFAULT_HIGH_RISK_KEYWORDS,
    },
    migrated: value.migrated === true,
  };
}

const sizeOf = ({ rules, keywords }: ExtensionSiteSettings) =>
  `rules=${rules.length} keywords=${keywords.length}`;

function describeMigration(answer: unknown, sent: number): string {
  const { alreadyDone, counts } = Object(answer);
  if (alreadyDone === true) return 'Desk website rules were migrated to the extension before';
  const countOf = (name: string) => {
    const count = Object(counts)[name];
    return `${name}=${isCount(count) ? count : 0}`;
  };
  return `Desk website rules migrated to the extension; sent=${sent} ${countOf('added')} ${countOf('tightened')} ${countOf('keywordsAdded')}`;
}
