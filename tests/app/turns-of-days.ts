import type { WrittenTurn } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'

const PARAGRAPH =
  'The coach leaves from the school at eight, and with one stop on the way you are at the hostel in time for lunch. ' +
  'The rooms are free from two, so the luggage stays on board while you walk to the church and try how it sounds.'

/** What replies consist of, in about the same proportions as those of models. */
const MIDDLES = [
  () => PARAGRAPH,
  () =>
    '- **Morning:** the rehearsal, with a break for coffee\n- **Noon:** lunch by the river\n- **Evening:** the concert, doors at `19:30`',
  () => `### What to settle first\n\n${PARAGRAPH}`,
  (day: number) => `| What | Each | All |\n| :-- | --: | --: |\n| Coach | € 96.50 | € ${3000 + day} |\n| Hostel | € 114.00 | € 3,876 |`,
  () => `1. Tell the hostel how many *singles* you need.\n2. Collect the deposits.\n3. Print the scores.`,
  (day: number) => `\`\`\`ts\nconst share = (total: number) => Math.ceil(total / ${day})\nconsole.log(share(7744))\n\`\`\``,
]

export const replyOfDay = (day: number): string =>
  `Here is the plan for day ${day}. ${PARAGRAPH}\n\n${MIDDLES[day % MIDDLES.length](day)}\n\nThat is all for day ${day}.`

/** A chat in which each turn plans a different day. `title` is its name in the inbox. */
export const turnsOfDays = (title: string, days: number): WrittenTurn[] =>
  Array.from({ length: days }, (_, index) => ({ asked: index ? `And day ${index + 1}?` : title, reply: replyOfDay(index + 1) }))
