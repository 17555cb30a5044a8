/*
 * Holds an example input and output for each tool, as plain data that calls.tsx turns into chat
 * rows. A sample has no state of its own: the same entry is shown as streaming, running, done,
 * failed and stopped, and its output gives way to an error in the last two. An output that says
 * "failure" is something else, namely a call that finished and reported that it could not do its
 * work. Some ids and slugs here must agree with the services in calls.tsx.
 */
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'

/**
 * The base64 data of the image sample for read_file. The sizes beside it are written by hand, not
 * measured from this string: 1600 by 960 for the picture and 400 by 240 for the view, a quarter in
 * each direction.
 */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * Names the provider in the search result of the "summary" kind; the "excerpts" kind has no
 * provider.
 */
const provider = { id: 'p', type: 'openai', displayName: 'OpenAI' }
/**
 * Used as what read_file returns and as both input and output of write_file. It has five lines,
 * counting the two empty ones, and the newline at the end closes the fifth. The read_file sample
 * states that number as totalLines, so a longer letter needs a new number there.
 */
const LETTER = `# Letter to the parents\n\nDear parents,\n\nfrom 22 to 25 April the youth choir travels to Ghent. We leave on Thursday at 7:30.\n`
/**
 * Written out by hand, not computed from the edit_file input. The numbers in the hunk header have
 * to fit the lines below it: the old side has 4 (three unchanged and one removed), the new side 5
 * (three unchanged and two added). Unchanged lines begin with a space, which is part of the format
 * and must stay.
 */
const DIFF = [
  'Index: budget.csv',
  '='.repeat(67),
  '--- budget.csv',
  '+++ budget.csv',
  '@@ -1,4 +1,5 @@',
  ' item,each,all',
  '-Coach,96.50,3281',
  '+Coach with 49 seats,82.50,3218',
  '+Driver’s night,4.10,160',
  ' Hostel,114.00,3876',
  ' Entry,17.25,587',
].join('\n')

/** A tool's input and output. */
export type Sample = { input: Record<string, unknown>; output: unknown }
/**
 * The record type demands an entry for every tool name, so a new tool fails the type check until
 * it has one. The shapes of inputs and outputs are not checked, as their values are unknown to the
 * compiler. The order of input fields matters: while a call streams, its last field is cut in half
 * if it is text. In write_file that is the letter, and in the unavailable tool "Ghent" becomes
 * "Gh". The questions of choose are an array and stay whole. The second bash sample builds 40
 * lines, with folders numbered 2000 to 2039.
 */
export const SAMPLES: Record<ToolName, Sample[]> = {
  bash: [
    {
      input: { explanation: 'Count who has signed up', command: 'grep -c "yes" "Sign-up list.csv"' },
      output: { command: '', commands: ['grep'], exitCode: 0, output: '39\n', durationMs: 40 },
    },
    {
      input: {
        explanation: 'Look for the old lists',
        command: `find ~/Documents -name "*.csv" -newer "Sign-up list.csv" -size +10k | sort | head -n 40\nwc -l *.csv`,
      },
      output: {
        command: '',
        commands: ['find'],
        exitCode: 2,
        output: Array.from(
          { length: 40 },
          (_, line) => `/home/maren/Documents/Choir/Lists/${2000 + line}/Sign-up list of the choir, spring and autumn.csv`,
        ).join('\n'),
        durationMs: 40,
      },
    },
    {
      input: { explanation: 'Show the page while it is written', command: 'npm run preview -- --port 4100 &' },
      output: { command: '', commands: [], output: 'Serving on port 4100', durationMs: 40, processId: 'preview', backgrounded: true },
    },
  ],
  read_file: [
    {
      input: { explanation: 'Read the coach company’s offer', filePath: '/home/maren/Documents/Choir/Coach offer.md' },
      output: {
        state: 'text',
        filePath: '/home/maren/Documents/Choir/Coach offer.md',
        modifiedAt: 1,
        content: LETTER,
        firstLine: 1,
        totalLines: 5,
      },
    },
    {
      input: { filePath: 'Pictures/Stage.png' },
      output: {
        state: 'image',
        filePath: 'Pictures/Stage.png',
        modifiedAt: 1,
        mimeType: 'image/png',
        base64Data: PICTURE,
        width: 1600,
        height: 960,
        viewWidth: 400,
        viewHeight: 240,
      },
    },
    {
      input: { filePath: 'Sheet music' },
      output: { state: 'folder', filePath: 'Sheet music', modifiedAt: 1, entries: ['Autumn/', 'Kyrie.pdf', 'Spring/'], totalEntries: 3 },
    },
    { input: { filePath: 'Notes/May.md' }, output: { state: 'does-not-exist', filePath: 'Notes/May.md' } },
  ],
  write_file: [
    {
      input: { explanation: 'Write the letter', filePath: 'Tour 2027/Letter to parents.md', content: LETTER },
      output: { content: LETTER, filePath: 'Tour 2027/Letter to parents.md', isNewFile: true, modifiedAt: Date.UTC(2026, 4, 4, 9, 38) },
    },
  ],
  edit_file: [
    {
      input: {
        explanation: 'Put the larger coach into the budget',
        filePath: 'Tour 2027/budget.csv',
        oldString: 'Coach',
        newString: 'Coach with 49 seats,82.50,3218',
      },
      output: { filePath: 'Tour 2027/budget.csv', diff: DIFF, modifiedAt: Date.UTC(2026, 4, 4, 9, 41) },
    },
  ],
  web_search: [
    {
      input: { explanation: 'Look for coaches in Ghent', query: 'coach hire Ghent 49 seats' },
      output: {
        state: 'success',
        results: {
          kind: 'excerpts',
          sources: [
            {
              url: 'https://www.example.org/coaches/49',
              title: 'Coaches with 49 seats',
              text: 'From **€ 82.50** a person for four days, with the driver’s night.',
            },
            {
              url: 'https://travel.example.com/ghent?groups=1',
              text: 'Groups of more than 35 travel by two coaches, or by one of the larger kind.',
            },
          ],
        },
      },
    },
    {
      input: { query: 'opening hours of the castle' },
      output: {
        state: 'success',
        results: {
          kind: 'summary',
          modelId: 'gpt-5-mini',
          provider,
          sources: [{ title: 'The castle', url: 'https://castle.example.org/' }],
          text: 'It opens at **10:00** and closes at 18:00, on Mondays too.',
          usage: {},
        },
      },
    },
    {
      input: { query: 'coach hire' },
      output: { state: 'failure', errorType: 'no-search-backend', errorMessage: 'No provider that can search the web is connected.' },
    },
  ],
  web_fetch: [
    {
      input: { explanation: 'Read the hostel’s prices', url: 'https://www.example.org/hostel/prices' },
      output: {
        state: 'success',
        url: 'https://www.example.org/hostel/prices',
        title: 'Hostel Uppelink: prices',
        contentType: 'text/html',
        format: 'markdown',
        text: '## Groups\n\n- 3 nights: € 114\n- Breakfast: included\n',
        truncated: false,
      },
    },
  ],
  ask_permission: [
    {
      input: { kind: 'app', target: 'Mail', reason: 'To send the letter' },
      output: { state: 'refused', message: 'no', inSettings: true, why: 'You turned off Mail in Settings.' },
    },
  ],
  connect_app: [
    {
      input: { slugs: ['calendar', 'drive', 'notes', 'shop'], reason: 'To put the rehearsals into your calendar.' },
      output: {
        results: [
          { state: 'asked', slug: 'calendar', name: 'Calendar', kind: 'sign-in' },
          { state: 'asked', slug: 'drive', name: 'Drive', kind: 'web' },
          { state: 'asked', slug: 'notes', name: 'Notes', kind: 'key' },
          { state: 'asked', slug: 'shop', name: 'Shop', kind: 'sign-in' },
        ],
      },
    },
    { input: { slug: 'drive' }, output: { results: [{ state: 'connected', slug: 'drive', name: 'Drive' }] } },
  ],
  load_skill: [
    {
      input: { name: 'spreadsheets' },
      output: {
        state: 'success',
        name: 's',
        skillName: 'spreadsheets',
        description: 'Reads and writes spreadsheets, with their formulas.',
        origin: 'tesselwick',
        content: '# Spreadsheets\n',
        contentTruncated: false,
        files: [],
        truncated: false,
        skillDir: '/',
      },
    },
  ],
  choose: [
    {
      input: {
        questions: [
          { question: 'Which coach shall I book?', header: 'Coach', choices: [{ label: '49 seats' }, { label: 'Two small ones' }] },
        ],
      },
      output: { asked: true, answer: { replies: [{ picked: ['49 seats'] }] } },
    },
  ],
  offer_feedback: [
    {
      input: { title: 'The hostel’s form lost what was typed', writeup: 'The person filled in 39 names, and the page came back empty.' },
      output: { offered: false, reason: 'off' },
    },
  ],
  generate_image: [
    {
      input: {
        explanation: 'Draw the poster',
        prompt: 'A youth choir on the steps of a castle, in the light of the evening',
        filePath: 'poster',
      },
      output: { state: 'failure', errorType: 'no-image-model', errorMessage: 'No provider that can make images is connected.' },
    },
  ],
  unavailable: [{ input: { tool: 'draw_map', from: 'Ghent' }, output: {} }],
}
