import type { Bilingual } from '../../../src/common/language.ts';
import type { ConnectFailure, ConnectorListEntry } from '../../../src/connectors/channels.ts';
import type { createConnectorsPageBridge } from '../../../src/connectors/page.ts';
import { createElement } from './dom.ts';
import { createForm } from './form.ts';
import { createRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';
import { createTextElement, setLiteralText, setTranslatedText } from './texts.ts';

declare global {
  var ravkConnectors: Services | undefined;
}

type Services = ReturnType<typeof createConnectorsPageBridge>;
type Status = ConnectorListEntry['status'];
type Act = 'connect' | 'cancel' | 'disconnect' | 'retry' | 'reconnect' | 'removePersonal';

const TEXTS = {
  title: { zh: '连接器', en: 'Connectors' },
  about: {
    zh: '连接一项服务后，智能体就能使用它的工具。',
    en: 'Connect a service, and the agent can use its tools.',
  },
  workspaceUnknown: {
    zh: '暂时读不到工作区提供的服务。',
    en: 'What your workspace offers cannot be read right now.',
  },
  unreachable: {
    zh: '智能体目前用不了任何连接器，重新启动它即可恢复。',
    en: 'The agent cannot use any connector right now. Restart it to go on.',
  },
  inBrowser: { zh: '请在浏览器中登录', en: 'Sign in to it in your browser' },
  refresh: { zh: '刷新', en: 'Refresh' },
  addServer: { zh: '添加服务器', en: 'Add a server' },
  name: { zh: '名称', en: 'Name' },
  address: { zh: '网址', en: 'Address' },
  add: { zh: '添加', en: 'Add' },
} as const satisfies Record<string, Bilingual>;

const ACTS: Readonly<Record<Act, Bilingual>> = {
  connect: { zh: '连接', en: 'Connect' },
  cancel: { zh: '取消', en: 'Cancel' },
  disconnect: { zh: '断开', en: 'Disconnect' },
  retry: { zh: '重试', en: 'Try again' },
  reconnect: { zh: '重新连接', en: 'Reconnect' },
  removePersonal: { zh: '移除', en: 'Remove' },
};

const STATUSES: Readonly<
  Record<Status, { readonly text?: Bilingual; readonly acts: readonly Act[] }>
> = {
  not_connected: { acts: ['connect'] },
  connecting: { text: { zh: '正在连接…', en: 'Connecting…' }, acts: ['cancel'] },
  connected: { text: { zh: '已连接', en: 'Connected' }, acts: ['disconnect'] },
  unavailable: {
    text: { zh: '暂时没有回应', en: 'Does not answer right now' },
    acts: ['retry', 'disconnect'],
  },
  needs_reconnect: {
    text: { zh: '需要重新连接', en: 'Has to be connected again' },
    acts: ['reconnect', 'disconnect'],
  },
  grant_revoked: {
    text: { zh: '管理员已收回授权', en: 'An administrator took the permission back' },
    acts: ['reconnect', 'disconnect'],
  },
  not_granted: {
    text: { zh: '你没有使用它的权限', en: 'You have no permission to use it' },
    acts: ['reconnect'],
  },
};

/** Why the last attempt came to nothing. */
const FAILURES: Readonly<Record<ConnectFailure, Bilingual>> = {
  denied: { zh: '没有获得同意', en: 'The permission was declined' },
  cancelled: { zh: '已取消', en: 'Cancelled' },
  authorization_timeout: { zh: '等待登录的时间过长', en: 'The sign-in took too long' },
  not_granted: { zh: '你没有使用它的权限', en: 'You have no permission to use it' },
  unsupported_protocol: {
    zh: '它不是可以连接的服务',
    en: 'It is not a service that can be connected',
  },
  unsupported_client_registration: {
    zh: '它不接受这个应用',
    en: 'It does not accept this app',
  },
  connect_timeout: { zh: '它没有及时回应', en: 'It did not answer in time' },
  failed: { zh: '没有连接成功', en: 'Could not be connected' },
};

/** As the app itself waits for a service. */
const TIMEOUT_SECONDS = 60;

/** The services whose tools the agent can use, and the way to more of them. */
export const connectors: Section = {
  name: 'connectors',
  title: TEXTS.title,
  icon: 'M8.5 11.5l3-3M9.3 6.2l1.8-1.8a3.2 3.2 0 0 1 4.5 4.5l-1.8 1.8M10.7 13.8l-1.8 1.8a3.2 3.2 0 0 1-4.5-4.5l1.8-1.8',
  open: () => globalThis.ravkConnectors && open(globalThis.ravkConnectors),
};

function open(services: Services): readonly Node[] {
  const rows = createRows();
  const notice = createElement('p', { className: 'notice', role: 'alert', hidden: true });

  const tell = (problem?: Bilingual) => {
    notice.hidden = problem === undefined;
    if (problem) setTranslatedText(notice, problem);
  };
  const show = (list: readonly ConnectorListEntry[]) => {
    rows.show(list.map(toRow));
    if (list.some(({ bridgeHealthWarning }) => bridgeHealthWarning)) tell(TEXTS.unreachable);
  };

  /** Each act answers the whole list. Answers whether it could be done. */
  async function run(act: Promise<readonly ConnectorListEntry[]>): Promise<boolean> {
    tell();
    try {
      show(await act);
      return true;
    } catch (error) {
      setLiteralText(notice, error instanceof Error ? error.message : String(error));
      notice.hidden = false;
      return false;
    }
  }

  function toRow(entry: ConnectorListEntry): Row {
    const { id, name, description, personal, status, connectFailure, signInInBrowser } = entry;
    const { text, acts } = STATUSES[status];
    const all: readonly Act[] = personal ? [...acts, 'removePersonal'] : acts;
    return {
      id,
      title: name,
      about: description,
      state: signInInBrowser ? TEXTS.inBrowser : connectFailure ? FAILURES[connectFailure] : text,
      acts: all.map((act) => ({ text: ACTS[act], act: () => run(services[act](id)) })),
    };
  }

  async function refresh(): Promise<void> {
    const read = await run(services.refresh());
    if (read && !(await services.directoryKnown())) tell(TEXTS.workspaceUnknown);
  }

  services.onChanged(show);
  void run(services.list());
  const again = createTextElement('button', TEXTS.refresh, { type: 'button', className: 'link' });
  again.onclick = refresh;
  return [
    createElement('p', { className: 'quiet' }, createTextElement('span', TEXTS.about), ' ', again),
    rows.element,
    notice,
    createTextElement('h2', TEXTS.addServer),
    createForm({ name: TEXTS.name, url: TEXTS.address }, TEXTS.add, (server) =>
      run(services.addPersonal({ ...server, timeoutSeconds: TIMEOUT_SECONDS })),
    ),
  ];
}
