import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { type Bilingual, fillIn, type Language, textsIn } from '../../common/language.ts';
import type {
  AutomationNotification,
  AutomationOutcome,
  AutomationSkipReason,
  QuestionNotification,
} from '../../harness/index.ts';
import type { NotificationText } from '../../platform/index.ts';

type Texts = Readonly<Record<keyof NotificationText, Bilingual>>;

const unnamedAutomation: Bilingual = { zh: '自动化任务', en: 'Automation task' };

const automationTexts: Readonly<Record<AutomationOutcome, Texts>> = {
  failed: {
    title: { zh: '任务运行失败', en: 'Task failed' },
    body: { zh: '「{name}」运行失败，点击查看。', en: '"{name}" failed. Click to view.' },
  },
  approval: {
    title: { zh: '任务等待审批', en: 'Task needs approval' },
    body: {
      zh: '「{name}」需要你的审批才能继续。',
      en: '"{name}" is waiting for your approval.',
    },
  },
  succeeded: {
    title: { zh: '任务已完成', en: 'Task completed' },
    body: { zh: '「{name}」已运行完成。', en: '"{name}" finished.' },
  },
  'missing-config': {
    title: { zh: '任务配置缺失', en: 'Task settings missing' },
    body: {
      zh: '「{name}」的 Desk 配置已丢失，无法按设定运行。请在「自动化」中删除后重新创建。',
      en: '"{name}" lost its Desk settings and can’t run as set up. Delete it in Automation and create it again.',
    },
  },
  skipped: {
    title: { zh: '任务已跳过', en: 'Task skipped' },
    body: {
      zh: '「{name}」本次未运行：{reason}。',
      en: '"{name}" didn’t run this time: {reason}.',
    },
  },
  'reasoning-fallback': {
    title: { zh: '任务推理等级已回退', en: 'Task reasoning level changed' },
    body: {
      zh: '「{name}」原选推理等级已不可用，本次使用 Default 运行，保存的配置未改变。',
      en: 'The selected reasoning level for "{name}" is unavailable. This run uses Default; saved settings are unchanged.',
    },
  },
};

const skipReasons: Readonly<Record<AutomationSkipReason, Bilingual>> = {
  previous_run_unfinished: { zh: '上次运行未结束', en: 'the previous run had not finished' },
  previous_session_archive_failed: {
    zh: '上次会话归档失败',
    en: 'the previous run’s session could not be archived',
  },
  create_failed: { zh: '任务未创建成功', en: 'the task was not created' },
  missing_config: { zh: '任务配置缺失', en: 'the task configuration is missing' },
};

const questionTexts = {
  question: {
    title: { zh: '需要你回答', en: 'Your answer is needed' },
    body: {
      zh: `${BRAND_SHORT_NAME} 正在等待你的回答，点击查看。`,
      en: `${BRAND_SHORT_NAME} is waiting for your answer. Click to view.`,
    },
  },
  approval: {
    title: { zh: '需要你确认', en: 'Your approval is needed' },
    body: {
      zh: `${BRAND_SHORT_NAME} 正在等待你的确认，点击查看。`,
      en: `${BRAND_SHORT_NAME} is waiting for your approval. Click to view.`,
    },
  },
  completed: {
    title: { zh: '回复已完成', en: 'Reply complete' },
    body: {
      zh: `${BRAND_SHORT_NAME} 已完成回复，点击查看。`,
      en: `${BRAND_SHORT_NAME} has finished replying. Click to view.`,
    },
  },
  feishuQuestion: {
    title: { zh: '等待在飞书中回答', en: 'Waiting for your answer in Feishu' },
    body: {
      zh: `这个飞书会话正在等待你在飞书里回答，点击在 ${BRAND_SHORT_NAME} 中查看会话。`,
      en: `This Feishu conversation is waiting for your answer in Feishu. Click to view the session in ${BRAND_SHORT_NAME}.`,
    },
  },
  feishuApproval: {
    title: { zh: '等待在飞书中审批', en: 'Waiting for your approval in Feishu' },
    body: {
      zh: `这个飞书会话正在等待你在飞书里审批，点击在 ${BRAND_SHORT_NAME} 中查看会话。`,
      en: `This Feishu conversation is waiting for your approval in Feishu. Click to view the session in ${BRAND_SHORT_NAME}.`,
    },
  },
} as const satisfies Readonly<Record<string, Texts>>;

export function automationNotificationText(
  notification: AutomationNotification,
  language: Language,
): NotificationText {
  const { title, body } = textsIn(automationTexts[notification.outcome], language);
  const name = notification.title || unnamedAutomation[language];
  const reason =
    notification.outcome === 'skipped' ? skipReasons[notification.reason][language] : '';
  return { title, body: fillIn(body, { name, reason }) };
}

export function questionNotificationContent(
  { kind = 'question', via }: QuestionNotification,
  language: Language,
): NotificationText {
  const inFeishu = kind === 'approval' ? 'feishuApproval' : 'feishuQuestion';
  return textsIn(questionTexts[via === 'feishu' ? inFeishu : kind], language);
}
