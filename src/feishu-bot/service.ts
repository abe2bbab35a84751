import { join } from 'node:path';
import type { AppServerAccess } from '../account/index.ts';
import type { SessionManager } from '../account/session.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { LoopbackConnection } from '../common/loopback.ts';
import type { Platform } from '../platform/index.ts';
import { createFeishuAuditOutbox } from './audit-outbox.ts';
import { createFeishuCredentialStore } from './credentials.ts';
import { createSystemFeishuHttp } from './network/http.ts';
import { createFeishuNetwork } from './network/network.ts';
import { createSystemFeishuSocketFactory } from './network/socket.ts';
import { createFeishuBotRpcServer, type FeishuBotRpcOptions } from './rpc/server.ts';

export interface FeishuBotServiceOptions {
  readonly platform: Pick<Platform, 'application' | 'openHiddenPage' | 'request' | 'secretStore'>;
  /** Folder with the app's data. */
  readonly userData: string;
  readonly session: SessionManager;
  readonly appOrigin: AppServerAccess['appOrigin'];
  readonly locale: () => Language;
  readonly materials: FeishuBotRpcOptions['materials'];
  readonly hideSecret: FeishuBotRpcOptions['hideSecret'];
  readonly log: Log;
}

/** Connects the Feishu bot in the harness to its secrets, to Feishu and to the audit log. */
export interface FeishuBotService {
  /** Port and token for the bot. Undefined unless the server is running. */
  readonly info: LoopbackConnection | undefined;
  start(): Promise<LoopbackConnection>;
  stop(): Promise<void>;
}

export function createFeishuBotService(options: FeishuBotServiceOptions): FeishuBotService {
  const { platform, userData, session, appOrigin, locale, materials, hideSecret, log } = options;
  const { application, openHiddenPage, request, secretStore } = platform;
  const audit = createFeishuAuditOutbox({
    path: join(userData, 'feishu-bot-audit-outbox.json'),
    session,
    appOrigin,
    request,
    clientVersion: application.version,
    log,
  });
  const server = createFeishuBotRpcServer({
    credentials: createFeishuCredentialStore(userData, secretStore),
    audit,
    session,
    locale,
    materials,
    hideSecret,
    network: createFeishuNetwork({
      http: createSystemFeishuHttp(request),
      openSocket: createSystemFeishuSocketFactory(
        openHiddenPage,
        join(application.resourcesDirectory, 'feishu-sockets.js'),
      ),
      log,
    }),
    log,
  });

  return Object.freeze<FeishuBotService>({
    get info() {
      return server.info;
    },
    start() {
      // Events from the last run are uploaded even if the server cannot start.
      audit.start();
      return server.start();
    },
    stop() {
      audit.stop();
      return server.stop();
    },
  });
}
