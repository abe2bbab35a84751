import type { Bilingual } from '../../../src/common/language.ts';
import type { createConnectorsPageBridge } from '../../../src/connectors/page.ts';
import type { ConnectFailure, ConnectorListEntry } from '../../../src/connectors/page-api.ts';
import { createElement } from './dom.ts';
import { createForm } from './form.ts';
import { createGroup } from './group.ts';
import { createIntroduction } from './introduction.ts';
import { createNotice } from './notice.ts';
import { createMainRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';

declare global {
  var ravkConnectors: Services | undefined;
}

type Services = ReturnType<typeof createConnectorsPageBridge>;
type Status = ConnectorListEntry['status'];
type Action = 'connect' | 'cancel' | 'disconnect' | 'retry' | 'reconnect' | 'removePersonal';

const TEXTS = {
  title: { zh: '连接器', en: 'Connectors' },
  about: {
    zh: '连接一项服务后，智能体就能使用它的工具。',
    en: 'Connect a service, and the agent can use its tools.',
  },
  workspaceUnknown: {
    zh: '暂时无法读取工作区提供的服务。',
    en: 'The services of your workspace cannot be read right now.',
  },
  unreachable: {
    zh: '智能体目前无法使用连接器。请在应用菜单中选择「重启智能体」。',
    en: 'The agent cannot use connectors right now. Choose “Restart Agent” in the app menu.',
  },
  inBrowser: { zh: '请在浏览器中登录', en: 'Sign in in your browser' },
  none: { zh: '工作区还没有提供服务。', en: 'Your workspace offers no services yet.' },
  addServer: { zh: '添加 MCP 服务器', en: 'Add an MCP server' },
  name: { zh: '名称', en: 'Name' },
  address: { zh: '网址', en: 'Address' },
  add: { zh: '添加', en: 'Add' },
  notAdded: {
    zh: '没有添加。名称和网址不能与已有的重复；网址要以 https:// 开头（本机服务器可以用 http://），不能带用户名、密码、「?」或「#」。',
    en: 'Not added. The name and the address must not be in the list yet. The address must begin with https:// (http:// only for this computer), without a user name, a password, “?” or “#”.',
  },
} as const satisfies Record<string, Bilingual>;

const ACTIONS: Readonly<Record<Action, Bilingual>> = {
  connect: { zh: '连接', en: 'Connect' },
  cancel: { zh: '取消', en: 'Cancel' },
  disconnect: { zh: '断开', en: 'Disconnect' },
  retry: { zh: '重试', en: 'Try again' },
  reconnect: { zh: '重新连接', en: 'Reconnect' },
  removePersonal: { zh: '移除', en: 'Remove' },
};

const STATUSES: Readonly<
  Record<Status, { readonly text?: Bilingual; readonly actions: readonly Action[] }>
> = {
  not_connected: { actions: ['connect'] },
  connecting: { text: { zh: '正在连接…', en: 'Connecting…' }, actions: ['cancel'] },
  connected: { text: { zh: '已连接', en: 'Connected' }, actions: ['disconnect'] },
  unavailable: {
    text: { zh: '暂时没有响应', en: 'Not responding right now' },
    actions: ['retry', 'disconnect'],
  },
  needs_reconnect: {
    text: { zh: '需要重新连接', en: 'Needs to be connected again' },
    actions: ['reconnect', 'disconnect'],
  },
  grant_revoked: {
    text: { zh: '管理员已收回授权', en: 'An administrator has revoked the permission' },
    actions: ['reconnect', 'disconnect'],
  },
  not_granted: {
    text: {
      zh: '管理员未对你开放这项服务',
      en: 'Your administrator has not made this service available to you',
    },
    actions: ['reconnect'],
  },
};

/** Why the last attempt to connect failed. */
const FAILURES: Readonly<Record<ConnectFailure, Bilingual>> = {
  denied: { zh: '授权被拒绝', en: 'The permission was declined' },
  cancelled: { zh: '已取消', en: 'Cancelled' },
  authorization_timeout: { zh: '登录超时', en: 'The sign-in timed out' },
  not_granted: {
    zh: '管理员未对你开放这项服务',
    en: 'Your administrator has not made this service available to you',
  },
  unsupported_protocol: {
    zh: '这项服务的协议版本不受支持',
    en: 'This service uses an unsupported protocol version',
  },
  unsupported_client_registration: {
    zh: '这项服务不支持 Orvane AI',
    en: 'This service does not support Orvane AI',
  },
  connect_timeout: { zh: '连接超时', en: 'The connection timed out' },
  failed: { zh: '连接失败', en: 'The connection failed' },
};

/** The timeout that the app itself uses for connectors. */
const TIMEOUT_SECONDS = 60;

/** The services whose tools the agent can use, and the form to add more. */
export const connectors: Section = {
  name: 'connectors',
  title: TEXTS.title,
  icon: 'M8.5 11.5l3-3M9.3 6.2l1.8-1.8a3.2 3.2 0 0 1 4.5 4.5l-1.8 1.8M10.7 13.8l-1.8 1.8a3.2 3.2 0 0 1-4.5-4.5l1.8-1.8',
  open: () => globalThis.ravkConnectors && open(globalThis.ravkConnectors),
};

function open(services: Services): readonly Node[] {
  const rows = createMainRows(TEXTS.none);
  const { notice, showNotice, run: request } = createNotice();

  const show = (list: readonly ConnectorListEntry[]) => {
    rows.show(list.map(toRow));
    if (list.some(({ bridgeHealthWarning }) => bridgeHealthWarning)) showNotice(TEXTS.unreachable);
  };

  /** Every request returns the whole list. Returns false, and tells the user, if it was refused. */
  async function run(
    response: Promise<readonly ConnectorListEntry[]>,
    failure?: Bilingual,
  ): Promise<boolean> {
    const list = await request(response, failure);
    if (list) show(list);
    else rows.fail();
    return list !== undefined;
  }

  function toRow(entry: ConnectorListEntry): Row {
    const { id, name, description, personal, status, connectFailure, signInInBrowser } = entry;
    const { text, actions } = STATUSES[status];
    const all: readonly Action[] = personal ? [...actions, 'removePersonal'] : actions;
    return {
      id,
      title: name,
      about: description,
      state: signInInBrowser ? TEXTS.inBrowser : connectFailure ? FAILURES[connectFailure] : text,
      actions: all.map((action) => ({
        text: ACTIONS[action],
        act: () => run(services[action](id)),
      })),
    };
  }

  async function refresh(): Promise<void> {
    const read = await run(services.refresh());
    if (read && !(await services.directoryKnown())) showNotice(TEXTS.workspaceUnknown);
  }

  services.onChanged(show);
  void run(services.list());
  return [
    createIntroduction(TEXTS.about, refresh),
    notice,
    createElement('div', { className: 'group' }, rows.element),
    createGroup(
      TEXTS.addServer,
      [],
      createForm({ name: TEXTS.name, url: TEXTS.address }, TEXTS.add, (server) =>
        run(services.addPersonal({ ...server, timeoutSeconds: TIMEOUT_SECONDS }), TEXTS.notAdded),
      ),
    ),
  ];
}
