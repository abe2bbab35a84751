export { createFeishuBotService } from './service.ts';
