import { fillIn, type Language, textsIn } from '../../common/language.ts';
import type { NotificationText } from '../../platform/platform.ts';
import type { AttentionItem, CloudSpaceMessage } from '../records.ts';
import { reminderTexts } from '../texts.ts';

const MAX_SUMMARY_LENGTH = 120;

export function reminderNotificationText(item: AttentionItem, locale: Language): NotificationText {
  const { message, channelName, channelId } = item;
  const texts = textsIn(reminderTexts, locale);
  const channel = channelName.trim() || channelId;
  const who = message.authorName.trim() || message.systemNotice?.agentName.trim() || texts.someone;
  return { title: fillIn(texts.title, { channel, who }), body: reminderSummary(message, locale) };
}

export function reminderSummary(message: CloudSpaceMessage, locale: Language): string {
  const { attachments, systemNotice } = message;
  const texts = textsIn(reminderTexts, locale);
  const text = oneLine(withCurrentNames(message));
  if (text) return truncated(text);
  const [first] = attachments;
  if (first && attachments.length === 1) return fillIn(texts.attachment, { name: first.fileName });
  if (first) return fillIn(texts.attachments, { count: attachments.length });
  return truncated(oneLine(systemNotice?.reason ?? '')) || texts.empty;
}

/** Replaces mentions by current names, which may have changed since the message was written. */
function withCurrentNames({ text, mentions }: CloudSpaceMessage): string {
  let end = 0;
  const parts = mentions.map((mention) => {
    const before = text.slice(end, mention.start);
    end = mention.end;
    return `${before}@${mention.displayName}`;
  });
  return parts.join('') + text.slice(end);
}

const oneLine = (text: string) => text.replace(/\s+/gu, ' ').trim();

function truncated(text: string): string {
  const characters = [...text];
  if (characters.length <= MAX_SUMMARY_LENGTH) return text;
  return `${characters.slice(0, MAX_SUMMARY_LENGTH).join('')}…`;
}
