import type { Bilingual } from '../../../src/common/language.ts';

/**
 * Questions that the stand-ins can really answer. `npm start` brings the web site and the file. The
 * model's stand-in lists them, too.
 */
export const EXAMPLE_QUESTIONS: readonly Bilingual[] = [
  {
    zh: '去灯塔的船几点开？http://harbour.test/zh/ferries',
    en: 'When do the ferries to the lighthouse leave? http://harbour.test/ferries',
  },
  {
    zh: '把 notes.txt 里的「周三」改成「周四」',
    en: 'In notes.txt, change “Monday” to “Tuesday”',
  },
  { zh: '给我讲个故事', en: 'Tell me a story' },
  { zh: '12 × 7 是多少？', en: 'What is 12 × 7?' },
];
