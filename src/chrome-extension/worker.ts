import { createAppConnection } from './app-connection.ts';
import type { TabRefusal } from './content-script-messages.ts';
import { createPageDriver } from './page-driver.ts';
import { createSessionTabs } from './session-tabs.ts';
import {
  describeSiteSettings,
  migrateSiteSettings,
  onSiteSettings,
  readSiteSettings,
  trustSite,
} from './site-settings.ts';
import { createTabOverlays } from './tab-overlays.ts';

// The service worker. Listeners must be added before the first await, or Chrome does not wake the
// worker for their events.

let settings = readSiteSettings();
onSiteSettings((changed) => {
  settings = Promise.resolve(changed);
  link.tell('settings.changed', describeSiteSettings(changed));
});
const heldSettings = () => settings;

const tell = (event: string, data: object) => link.tell(event, data);
const expectArrival = (tabId: number) => overlays.expectArrival(tabId);
const driver = createPageDriver({ tell, settings: heldSettings, expectArrival });
const overlays = createTabOverlays({ tell, onUserInput: driver.noteUserInput });
const tabs = createSessionTabs({
  tell,
  settings: heldSettings,
  hasAgentActedRecently: driver.hasActedRecently,
  expectArrival,
});

const link = createAppConnection({
  methods: {
    'settings.open': () => chrome.runtime.openOptionsPage(),
    'settings.get': async () => describeSiteSettings(await settings),
    'settings.migrate': migrateSiteSettings,
    'settings.trust': trustSite,
    'tabs.list': tabs.listAll,
    'tabs.create': tabs.create,
    'tabs.focus': tabs.focus,
    'tabs.navigate': tabs.navigate,
    'tabs.close': tabs.close,
    'tabs.refuse': async ({ tabId, ...refusal }: TabRefusal & { readonly tabId: number }) => {
      await tabs.refuse({ tabId });
      overlays.showRefusal(tabId, refusal);
    },
    'session.tabs': tabs.list,
    'session.release': tabs.release,
    'debugger.attach': driver.attach,
    'debugger.detach': driver.detach,
    'debugger.send': driver.send,
    'display.sync': overlays.sync,
    'display.yield': overlays.hideForInput,
  },
  onLost() {
    void driver.detachAll();
    overlays.clear();
  },
});

// Reconnects within half a minute to an app that was installed or started while Chrome is running.
// Also wakes the worker.
chrome.alarms.create('connect', { periodInMinutes: 0.5 });
chrome.alarms.onAlarm.addListener(() => void link.connect());
chrome.runtime.onStartup.addListener(() => void link.connect());
chrome.action.onClicked.addListener(() => void chrome.runtime.openOptionsPage());
void link.connect();
