import type { TestUser } from '../common/test-users.ts';

interface Conversation {
  readonly person: TestUser;
  /** The person's own words so far; the last ones are to be answered. */
  readonly questions: readonly string[];
}

interface Topic {
  readonly asks: RegExp;
  readonly says: (conversation: Conversation, found: RegExpExecArray) => Readonly<Bilingual>;
}

type Bilingual = Record<'zh' | 'en', string>;

/** The little that this model knows. What fits first is said. */
const TOPICS: readonly Topic[] = [
  {
    asks: /(\d+)\s*([-+*x×/÷])\s*(\d+)/,
    says: (_, [sum, first, sign = '', second]) => {
      const result = String(calculate(Number(first), sign, Number(second)));
      return { zh: `${sum} 等于 ${result}。`, en: `${sum} is ${result}.` };
    },
  },
  {
    asks: /\b(first|began|remember)\b|第一|开头|记得/i,
    says: ({ questions: [first] }) => ({
      zh: `我们是从“${first}”开始聊的。`,
      en: `We began with “${first}”.`,
    }),
  },
  {
    asks: /\bstory\b|故事/i,
    says: () => ({
      zh: '从前有一位灯塔看守人，每晚都给海上的船写一封信，再把信折成小船放进水里。多年以后，一个孩子在对岸的沙滩上捡到了第一封。信上只有一句话：“看见光的时候，你就快到家了。”孩子把信放在窗边，点亮了自己的灯。从那天起，海的两边都有了光，船也总能找到回家的路。',
      en: 'Once there was a lighthouse keeper who wrote a letter every night to the ships at sea, folded it into a little boat and set it on the water. Years later, a child on the far shore found the first of them. It held a single line: “When you see the light, you are nearly home.” The child put the letter in the window and lit a lamp of her own. Since that day there has been a light on both sides of the sea, and the ships always find their way.',
    }),
  },
  {
    asks: /\b(hi|hello|hey|who are you)\b|你好|您好|你是谁/i,
    says: ({ person: { firstName } }) => ({
      zh: `你好，${firstName}！我是开发环境里代替模型说话的小程序，会的不多，但句句属实。今天想做点什么？`,
      en: `Hello, ${firstName}! I am the small program that speaks for the models in development. I know little, but what I say is true. What would you like to do?`,
    }),
  },
  {
    asks: /\bthank|谢/i,
    says: () => ({ zh: '不客气！', en: 'You are welcome!' }),
  },
  {
    asks: /^/,
    says: ({ questions }) => ({
      zh: `你说的是“${questions.at(-1)}”。真正的模型会在这里帮上忙；我只会打招呼、算 12 × 7、讲一个故事，还记得我们是怎么开始聊的。`,
      en: `You said “${questions.at(-1)}”. A real model would be of help here. I can greet you, work out 12 × 7, tell a story, and remember how we began.`,
    }),
  },
];

/** The next answer, in the language of the question, word by word. */
export function replyTo(conversation: Conversation): readonly string[] {
  const question = conversation.questions.at(-1) ?? '';
  const language = /\p{Script=Han}/u.test(question) ? 'zh' : 'en';
  for (const { asks, says } of TOPICS) {
    const found = asks.exec(question);
    if (found) return wordsOf(says(conversation, found)[language], language);
  }
  return [];
}

function calculate(first: number, sign: string, second: number): number {
  if (sign === '+') return first + second;
  if (sign === '-') return first - second;
  return '*x×'.includes(sign) ? first * second : first / second;
}

/** Each with the blanks and marks that follow it. */
function wordsOf(text: string, language: string): readonly string[] {
  const words: string[] = [];
  for (const { segment, isWordLike } of new Intl.Segmenter(language, {
    granularity: 'word',
  }).segment(text)) {
    if (isWordLike || words.length === 0) words.push(segment);
    else words.push(`${words.pop()}${segment}`);
  }
  return words;
}
