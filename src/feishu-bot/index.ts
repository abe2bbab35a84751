export type { MaterialSync } from './rpc/server.ts';
export { createFeishuBotService } from './service.ts';
