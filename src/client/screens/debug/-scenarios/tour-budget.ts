/*
 * The script is an ordered list of acts. A system context and the person's question come first,
 * then a thought, and from there titled activities each stand before the calls made under them:
 * reading the offers, looking up the entry, writing the budget and making the poster. Most calls
 * come from the fixture helpers, while the two browser calls are built by the local helper. The
 * long reply follows the work, then a work summary, and a stop act ends the script.
 */
import { note, type Act } from './acts.ts'
import type { WrittenScenario } from './frame.ts'
import { edited, fetched, generated, loadedSkill, read, readImage, searched, searchedForSummary, wrote } from './tool-fixtures.ts'

/**
 * The figures agree with each other, so change them together: 96.50 + 114.00 + 17.25 = 227.75
 * each, and each group column is the price times 34, as in 96.50 × 34 = 3,281. The last one, 17.25
 * × 34 = 586.50, is rounded up to 587. The fence's backticks are escaped because the text is
 * itself a template literal.
 */
const BUDGET = `With 34 of you, it comes to **€ 227.75 each**. Book the hostel first: its price holds until 15 January.

| What it covers | Each | All 34 |
| --- | ---: | ---: |
| Coach, four days | € 96.50 | € 3,281 |
| Hostel with breakfast, three nights | € 114.00 | € 3,876 |
| Entry and city tax | € 17.25 | € 587 |

\`\`\`files
Tour budget.md
Poster.png
\`\`\``

/**
 * Builds a finished bash call by hand. The command stands in both input and output, and the result
 * is fixed: exit code 0, the output "ok" and 900 ms. The list of commands always names
 * agent-browser, so pass only commands that start with it.
 */
const browse = (explanation: string, command: string): Act => ({
  kind: 'call',
  type: 'tool-bash',
  input: { explanation, command },
  output: { command, commands: ['agent-browser'], exitCode: 0, output: 'ok', durationMs: 900 },
})

/** Everything that agents usually do, one kind after the other. */
export const TOUR_BUDGET: WrittenScenario = {
  id: 'tour-budget',
  name: 'A tour’s budget, with every common tool',
  script: [
    { kind: 'context', realRole: 'system', text: 'You are the agent of a choir.' },
    {
      kind: 'user',
      text: 'What does the tour to Ghent cost each of us, with the coach and the hostel? And make us a poster.',
      parts: [note('dateChange', { date: '2026-02-12' })],
    },
    {
      kind: 'reasoning',
      text: 'The offers should be in the folder. I read them first, and then look up what the castle takes at the door.',
    },
    { kind: 'activity', title: 'Read the offers' },
    {
      kind: 'batch',
      calls: [
        read({ explanation: 'Read the coach company’s offer', filePath: 'Coach offer.csv' }),
        read({ explanation: 'Read the hostel’s offer', filePath: 'Hostel.csv' }),
        readImage({ explanation: 'Look at the seats of the coach', filePath: 'Seats.png' }),
      ],
    },
    { kind: 'prose', text: 'Both offers are there. Now I look up the entry.' },
    { kind: 'activity', title: 'Look up the entry' },
    searched({ explanation: 'Find the castle’s prices', query: 'Gravensteen Ghent entry groups' }),
    fetched({
      explanation: 'Read the castle’s page',
      streamed: 'https://castle.',
      text: '# Entry\n\nGroups of 15 and more: € 11.00 each.',
      url: 'https://castle.example.org/entry',
    }),
    { kind: 'facts', facts: { hosts: ['castle.example.org'], counts: [{ count: 2, label: 'prices read' }] } },
    searchedForSummary({ explanation: 'Check the city tax', query: 'Ghent city tax 2026', text: 'It is € 3.00 a night for each guest.' }),
    browse('Open the hostel’s calendar', 'agent-browser open https://hostel.example.org/calendar'),
    browse('Choose the nights', 'agent-browser click @e12'),
    { kind: 'activity', title: 'Write the budget' },
    wrote({
      content: '# Tour budget\n\nCoach, hostel, entry.\n',
      explanation: 'Write the budget',
      filePath: 'Tour budget.md',
      streamed: 'Tour',
    }),
    edited({
      explanation: 'Put in the city tax',
      filePath: 'Tour budget.md',
      newString: 'Coach, hostel, entry, city tax.',
      oldString: 'Coach, hostel, entry.',
    }),
    { kind: 'activity', title: 'Make the poster' },
    loadedSkill({ explanation: 'See how posters are made', name: 'posters' }),
    generated({
      explanation: 'Draw the poster',
      filePath: 'Poster',
      parameters: { size: '1024x1024' },
      prompt: 'A choir before a castle by a canal, in the evening',
      sourceImages: ['Seats.png'],
    }),
    { kind: 'prose', text: BUDGET, chunkCount: 16 },
    { kind: 'notes', parts: [note('workSummary', { words: 'Worked out what the tour costs and made a poster' })] },
    { kind: 'stop' },
  ],
}
