import { createFeishuBotService } from '../../feishu-bot/index.ts';
import type { MaterialSync } from '../../skills/index.ts';
import type { AppServices } from '../app-services.ts';
import { startOptionalServer } from './optional-server.ts';

/** Starts the server through which the user's Feishu bot, a part of the agent, uses the app. */
export async function startFeishuBot(
  services: AppServices,
  materials: MaterialSync,
): Promise<void> {
  const { platform, environment, userData, account, harness, quitSteps, locale } = services;
  const { log, logFile } = services;
  const bot = createFeishuBotService({
    platform,
    userData,
    session: account.session,
    appOrigin: environment.auth.appOrigin,
    locale,
    materials,
    hideSecret: logFile.hide,
    log,
  });
  harness.addServices(() => ({ feishuBot: bot.info }));
  quitSteps.parallel.push(bot.stop);
  await startOptionalServer(bot.start, '[feishu-bot] the Feishu bot RPC did not start', log);
}
