import type { Bilingual } from '../../src/common/language.ts';
import type { TestUser } from '../common/test-users.ts';
import { EXAMPLE_QUESTIONS } from '../harness/page/example-questions.ts';
import type { ToolResult } from '../harness/tool-results.ts';

interface Conversation {
  readonly user: TestUser;
  /** The user's questions so far. The last one is to be answered. */
  readonly questions: readonly string[];
  /** The instructions of the assistant that the user has chosen. */
  readonly instructions: string | undefined;
  readonly toolResults: readonly ToolResult[];
}

interface Topic {
  readonly pattern: RegExp;
  readonly reply: (conversation: Conversation, match: RegExpExecArray) => Bilingual;
}

/** The few topics that this model knows. The first match is used. */
const TOPICS: readonly Topic[] = [
  {
    pattern: /(\d+)\s*([-+*x×/÷])\s*(\d+)/,
    reply: (_, [sum, first, sign = '', second]) => {
      const result = String(calculate(Number(first), sign, Number(second)));
      return { zh: `${sum} 等于 ${result}。`, en: `${sum} is ${result}.` };
    },
  },
  {
    pattern: /\b(first|began|remember)\b|第一|开头|记得/i,
    reply: ({ questions: [first] }) => ({
      zh: `我们是从「${first}」开始聊的。`,
      en: `We began with “${first}”.`,
    }),
  },
  {
    pattern: /\bstory\b|故事/i,
    reply: () => ({
      zh: '从前有一位灯塔看守人，每晚都给海上的船写一封信，再把信折成小船放进水里。多年以后，一个孩子在对岸的沙滩上捡到了第一封。信上只有一句话：「看见光的时候，你就快到家了。」孩子把信放在窗边，点亮了自己的灯。从那天起，海的两边都有了光，船也总能找到回家的路。',
      en: 'Once there was a lighthouse keeper who wrote a letter every night to the ships at sea, folded it into a little boat and set it on the water. Years later, a child on the far shore found the first of them. It held a single line: “When you see the light, you are nearly home.” The child put the letter in the window and lit a lamp of her own. Since that day there has been a light on both sides of the sea, and the ships always find their way.',
    }),
  },
  {
    pattern: /\b(hi|hello|hey|who are you)\b|你好|您好|你是谁/i,
    reply: ({ user: { firstName } }) => ({
      zh: `你好，${firstName}！我不是真正的模型，只是开发环境里的替身，会的不多，但说的都是真的。今天想做点什么？`,
      en: `Hello, ${firstName}! I am the small program that stands in for the models in development. I know little, but what I say is true. What would you like to do?`,
    }),
  },
  {
    pattern: /\bthank|谢/i,
    reply: () => ({ zh: '不客气！', en: 'You are welcome!' }),
  },
  {
    pattern: /\bwhat can you do\b|\bhelp\b|能做什么|会什么|会做什么|帮助/i,
    reply: () => withThingsToTry({ zh: '这些我都会，试试看：', en: 'These work. Try one:' }),
  },
  {
    pattern: /^/,
    reply: ({ instructions, questions }) =>
      instructions
        ? {
            zh: `我收到的说明是：「${instructions}」真正的模型会照着做，而我只是它的替身。`,
            en: `My instructions are: “${instructions}” A real model would follow them. I am only its stand-in.`,
          }
        : withThingsToTry({
            zh: `你说的是「${questions.at(-1)}」。这需要真正的模型，而我只是它的替身。我会做这些：`,
            en: `You said “${questions.at(-1)}”. That takes a real model, and I am only its stand-in. What I can do:`,
          }),
  },
];

/** Returns the next reply in the language of the question, split into words. */
export function replyTo(conversation: Conversation): readonly string[] {
  const question = conversation.questions.at(-1) ?? '';
  const language = /\p{Script=Han}/u.test(question) ? 'zh' : 'en';
  const { toolResults } = conversation;
  const parts = toolResults.map((result) => describeResult(result, question));
  // A word that looks like a file name may be none. The question then still needs a reply.
  if (toolResults.every(isMissingFile)) parts.push(answerByTopic(conversation, question));
  return splitIntoWords(parts.map((part) => part[language]).join('\n\n'), language);
}

function answerByTopic(conversation: Conversation, question: string): Bilingual {
  for (const { pattern, reply } of TOPICS) {
    const match = pattern.exec(question);
    if (match) return reply(conversation, match);
  }
  throw new Error('The last topic matches every question.');
}

const isMissingFile = (result: ToolResult) =>
  result.tool === 'files' && result.outcome === 'not-found';

function withThingsToTry({ zh, en }: Bilingual): Bilingual {
  const list = (language: 'zh' | 'en') =>
    EXAMPLE_QUESTIONS.map((question) => `\n• ${question[language]}`).join('');
  return { zh: zh + list('zh'), en: en + list('en') };
}

function describeResult(result: ToolResult, question: string): Bilingual {
  if (result.tool === 'files') return describeFile(result);
  if ('error' in result) {
    return { zh: '这个网页没能打开。', en: 'I could not open that page.' };
  }
  const { title, rows = [] } = result;
  const words = question.replace(/https?:\S+/g, '');
  const found = rows.filter((row) => row.some((cell) => sharesWord(cell, words)));
  if (found.length === 0) {
    return { zh: `「${title}」已经打开了。`, en: `“${title}” is open now.` };
  }
  const lines = found.map((row) => `\n• ${row.join(' · ')}`).join('');
  return { zh: `「${title}」上写着：${lines}`, en: `“${title}” says:${lines}` };
}

function describeFile({ name, outcome, text }: Extract<ToolResult, { tool: 'files' }>): Bilingual {
  if (outcome === 'not-found') {
    return { zh: `「我的资料」里没有 ${name}。`, en: `There is no ${name} in My Files.` };
  }
  if (text !== undefined) return { zh: `${name} 里写着：\n${text}`, en: `${name} says:\n${text}` };
  return {
    zh: FILE_OUTCOMES.get(outcome)?.zh ?? `${name} 没有改成（${outcome}）。`,
    en: FILE_OUTCOMES.get(outcome)?.en ?? `${name} was not changed (${outcome}).`,
  };
}

const FILE_OUTCOMES: ReadonlyMap<string, Bilingual> = new Map([
  ['ok', { zh: '改好了，可以在「文件」里查看。', en: 'Done. You can look at it under Files.' }],
  [
    'edit-not-found',
    {
      zh: '文件里没有这段文字，所以没有改。',
      en: 'The file does not have that text, so I changed nothing.',
    },
  ],
  [
    'edit-not-unique',
    {
      zh: '这段文字在文件里不止一处，所以没有改。',
      en: 'The file has that text more than once, so I changed nothing.',
    },
  ],
]);

/** Returns true if the question has a word of the text, other than a short one such as "the". */
function sharesWord(text: string, question: string): boolean {
  return [...new Intl.Segmenter('zh', { granularity: 'word' }).segment(text.toLowerCase())].some(
    ({ segment, isWordLike }) =>
      isWordLike &&
      segment.length >= (/\p{Script=Han}/u.test(segment) ? 2 : 4) &&
      question.toLowerCase().includes(segment),
  );
}

function calculate(first: number, sign: string, second: number): number {
  if (sign === '+') return first + second;
  if (sign === '-') return first - second;
  return '*x×'.includes(sign) ? first * second : first / second;
}

/** Keeps the spaces and punctuation that follow a word with it. */
function splitIntoWords(text: string, language: string): readonly string[] {
  const words: string[] = [];
  for (const { segment, isWordLike } of new Intl.Segmenter(language, {
    granularity: 'word',
  }).segment(text)) {
    if (isWordLike || words.length === 0) words.push(segment);
    else words.push(`${words.pop()}${segment}`);
  }
  return words;
}
