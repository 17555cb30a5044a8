/*
 * Builds one scripted chat that carries notes in two ways: in the `parts` of a user's message, or
 * as acts of their own between the steps of a reply. The helpers each fill in one kind of note, so
 * that the script names only what varies. The acts are read in order and lean on one another: a
 * page is found before it is fetched, and a file is written before it is edited.
 */
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { note, type Act, type ScenarioNote } from './acts.ts'
import type { WrittenScenario } from './frame.ts'
import { edited, fetched, searched, wrote } from './tool-fixtures.ts'

/**
 * Shared by the write and the later edit. The edit's `oldString` is a line of the content written
 * first, so those two texts have to change together.
 */
const FILE = 'Help desks.md'
/**
 * Shared by the search result and both fetches, so that the page that is read is the one that was
 * found.
 */
const PRICES = 'https://quillpost.example.org/prices'

const date = (day: string) => note('dateChange', { date: day })
/**
 * The number goes only into the text: `limit(71)` says that 71 % is used. The status is `warn`
 * whatever the number, so the script's 71, 84 and 92 differ in their words alone.
 */
const limit = (percent: number) =>
  note('requestNote', { kind: 'budget', status: 'warn', text: `<context-budget>${percent} % of the room is used.</context-budget>` })
/**
 * The count is simply stated, not taken from the script: `cleared(6)` follows a single search. The
 * id is likewise made for the note, and is not that of a message in the script.
 */
const cleared = (results: number) => note('toolResultsCleared', { results, through: StoreId.newMessageId() })
/**
 * Only the number of dropped messages varies; the three retained ones and the summary are the same
 * in each such note.
 */
const rollover = (droppedMessages: number) =>
  note('contextRollover', { droppedMessages, retainedUserMessages: 3, summary: 'Three help desks are compared for a team of four.' })
/**
 * The id also names the log, so `bg_1` gives `logs/bg_1.log`. Each job is a single event that
 * ended with exit code 0 after 92 000 ms, which is 1 minute and 32 seconds.
 */
const job = (id: string, command: string) =>
  note('jobEvent', {
    events: [{ id, command, durationMs: 92_000, exitCode: 0, logFilePath: `logs/${id}.log`, status: 'exited' }],
  })
/**
 * Names and times follow the position: the first text is `memory-1` on the first of April, the
 * second `memory-2` a day later. Date.UTC counts months from 0, so 3 is April, but days from 1,
 * hence `at + 1`. The numbering starts again with each call, so the script's second call reuses
 * the name `memory-1` for another text.
 */
const memories = (...texts: readonly string[]) =>
  note('memory', {
    tells: 'whole',
    memories: texts.map((text, at) => ({ name: `memory-${at + 1}`, text, at: Date.UTC(2026, 3, at + 1) })),
    forgotten: [],
    more: 0,
    sentAt: Date.UTC(2026, 4, 4),
    told: {},
  })
/**
 * Notes passed together stay in one act, as in `told(cleared(6), rollover(41))`; separate calls
 * would make separate acts.
 */
const told = (...parts: readonly ScenarioNote[]): Act => ({ kind: 'notes', parts })

/**
 * One whole turn, to be spread into a script. The `stop` ends the reply before the next question
 * comes. Three of these open the script, so the long message has nine acts before it.
 */
const earlier = (question: string, answer: string): readonly Act[] => [
  { kind: 'user', text: question },
  { kind: 'prose', text: answer },
  { kind: 'stop' },
]

/**
 * The last column is four times the one before it: 13 × 4 = 52, 19 × 4 = 76, 24 × 4 = 96. MONTHS
 * below multiplies the same 52 and 76, so its second month reads € 104 and € 152; a price changed
 * here has to be changed there too.
 */
const COMPARISON = `**Quillpost** is the cheapest for the four of you, at € 52 a month.

| Service | Each, a month | All four |
| --- | ---: | ---: |
| Quillpost | € 13 | € 52 |
| Answerly | € 19 | € 76 |
| Deskhand | € 24 | € 96 |

Answerly is the only one whose price includes a telephone number.`

/** Taller than a window. */
const MONTHS = Array.from(
  { length: 40 },
  (_, at) => `- Month ${at + 1}: Quillpost comes to € ${52 * (at + 1)}, Answerly to € ${76 * (at + 1)}.`,
).join('\n')

/** Everything that an agent may be told: next to long and short messages, in folded work, and several notes in one step. */
export const devNotes: WrittenScenario = {
  id: 'dev-notes',
  name: 'Developer notes beside a price comparison',
  script: [
    ...earlier('Which help desk do we have now?', 'A shared mailbox. Nobody sees who answers what.'),
    ...earlier('How many requests do we get?', 'About 60 a week, most of them on Mondays.'),
    ...earlier('Who answers them?', 'Four of you, in turns.'),
    {
      kind: 'user',
      text: 'Compare Quillpost, Answerly and Deskhand for us. We are four people, we answer about 60 requests a week, and on Mondays it is far too many. I’d like the price for each of us and for all four, what a telephone number costs on top, and whether we can leave at the end of any month. Write it into a file that I can hand to the others.',
      parts: [
        date('2026-05-04'),
        note('messageGap', { minutes: 4320 }),
        memories('Four people answer', 'Monday is the busiest day', 'Prices are in euros', 'The team writes Dutch', 'Lena decides'),
        note('skillMentions', { skills: [{ name: 'comparisons' }] }),
        limit(71),
      ],
    },
    told(note('requestNote', { kind: 'turn', text: 'A new turn begins. The person is at the computer.' })),
    { kind: 'prose', text: 'I look up what each of the three takes.' },
    { kind: 'activity', title: 'Look up the prices' },
    searched({
      explanation: 'Find the prices',
      query: 'help desk prices small team',
      results: [{ title: 'Prices of Quillpost', url: PRICES }],
    }),
    told(cleared(6), rollover(41)),
    fetched({ explanation: 'Read Quillpost’s prices', text: '# Prices\n\n€ 13 for each person and month.', url: PRICES }),
    { kind: 'activity', title: 'Write the comparison' },
    wrote({ content: '# Help desks\n\nQuillpost: € 13\n', explanation: 'Write the comparison', filePath: FILE }),
    told(limit(84)),
    { kind: 'prose', text: COMPARISON, chunkCount: 12 },
    told(note('workSummary', { words: 'Compared three help desks' })),
    { kind: 'stop' },
    { kind: 'user', text: '', parts: [job('bg_1', 'python3 watch-prices.py')] },
    { kind: 'prose', text: 'The prices have not changed since.' },
    { kind: 'stop' },
    { kind: 'user', text: 'And over the years?', parts: [memories('The contract ends in June')] },
    { kind: 'activity', title: 'Check the prices again' },
    fetched({ explanation: 'Read the prices again', text: '# Prices\n\n€ 13 for each person and month.', url: PRICES }),
    told(rollover(12), limit(92), cleared(3), date('2026-05-05')),
    { kind: 'activity', title: 'Add the months' },
    edited({ explanation: 'Add the months', filePath: FILE, newString: 'Quillpost: € 13 a month', oldString: 'Quillpost: € 13' }),
    told(job('bg_2', 'python3 add-months.py')),
    { kind: 'prose', text: MONTHS, chunkCount: 40 },
    { kind: 'stop' },
  ],
}
