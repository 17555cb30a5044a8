/*
 * Checks the two ways in which line breaks are judged. Whole Markdown texts go through
 * `keepsLineBreaks`, which gives one answer for all their paragraphs: true for those in `KEPT`,
 * false for those in `WRAPPED`. Mail goes through `joinMailLines`, which decides for each
 * paragraph by itself. The exact lengths of the lines matter, so rewording a text can change what
 * it tests.
 */
import { expect, it } from 'vitest'
import { joinMailLines, keepsLineBreaks } from './line-breaks.ts'

/**
 * Breaks are kept unless more than half of them look wrapped. The letter has five, of which two
 * follow the longest line of their paragraph and count as wrapped: 2 × 2 ≤ 5. The empty text
 * passes with 0 ≤ 0.
 */
const KEPT = {
  'an address and a greeting': `Here is the address:

Anna Schönberger-Großmann
Musterstraße 12
12345 Berlin

Kind regards
Anna`,
  'a letter with long sentences on a line each': `Guest House at the Lake
Seestraße 4
82211 Herrsching

Dear Mr and Mrs Miller,
thank you very much for your message of 12 March. We are glad that you would like to spend your holidays with us again this year.
The room with the balcony is free from the 4th to the 11th of July.

I look forward to hearing from you and remain, with the kindest regards to your family,
Anna Schönberger`,
  'a poem': `Shall I compare thee to a summer's day?
Thou art more lovely and more temperate:
Rough winds do shake the darling buds of May,
And summer's lease hath all too short a date;`,
  'one line for each paragraph':
    'A long paragraph that nobody has wrapped, since the program in which it was written does so by itself.\n\nAnd another.',
  'notes in a list': `- Call the plumber
  030 123456
- Order paper, pens, two boxes of envelopes and the new calendar for the kitchen
  before Friday
  at the shop`,
  'rows of code, pictures and a table alone': `[![build](https://example.com/build.svg)](https://example.com)
[![a much longer picture with words](https://example.com/build.svg)](https://example.com)

\`\`\`
a line of code that is certainly longer than sixty letters, so that it would count
as wrapped if it were a paragraph, which it is not, as everybody can see from here
\`\`\`

| Name with a long heading that goes on and on and on | Place |
| --- | --- |
| Anna | Berlin |`,
  nothing: '',
}

/**
 * The manual with an address has three wrapped breaks, and one in the address that isn't: 3 × 2 >
 * 4. In the quote, `\r` must be written out, since a template literal turns Windows line ends in
 * the source into `\n`.
 */
const WRAPPED = {
  'a manual': `This package reads the settings of a program from a file that lies beside
it, and tells the program whenever somebody has changed them. It needs no
configuration of its own.

- The first item of a list can go on over more than a single line, and then
  its second line stands below the first word.`,
  'a quote with Windows line ends': `> This package reads the settings of a program from a file that lies beside\r
> it, and tells the program whenever somebody has changed them.\r\n`,
  'a manual with an address in it': `---
title: Manual
by: me
---
This package reads the settings of a program from a file that lies beside
it, and tells the program whenever somebody has changed them. It needs no
configuration of its own, and writes nothing unless it is asked to do so
by its caller.

Example Company
Berlin`,
}

it.each(Object.entries(KEPT))('keeps the line breaks of %s', (_name, text) => expect(keepsLineBreaks(text)).toBe(true))
it.each(Object.entries(WRAPPED))('joins the lines of %s', (_name, text) => expect(keepsLineBreaks(text)).toBe(false))

/**
 * The first two lines have 72 letters each, so the next word never fits: 72 + 1 + 4 for “know”, 72
 * + 1 + 3 for “the”.
 */
const MAIL = [
  'the hostel has a room for us on the third of May, and they would like to',
  'know by Friday whether all twelve of us come. Breakfast is included, and',
  'the harbour is a short walk away.',
]
// Rows without a third value expect their text unchanged. “ and so on” brings the longest lines to
// 82 letters, above the limit of 80. The links would be joined if they weren't exempt, since none
// has room for the next.
it.each([
  [
    'a mail’s paragraph flows, and its greeting keeps its lines',
    ['Dear Anna,', '', ...MAIL, '', 'Best wishes', 'Bo'],
    ['Dear Anna,', '', MAIL.join(' '), '', 'Best wishes', 'Bo'],
  ],
  ['long lines that nobody has broken stay apart', MAIL.map((line) => `${line} and so on`)],
  ['two long lines stay apart', MAIL.slice(0, 2)],
  [
    'a list keeps its lines',
    ['- twelve towels and sheets for the hostel, which has none for its guests', '- a lamp', '- the tickets for the ferry'],
  ],
  [
    'rows that were copied from a table keep their lines',
    ['04', '11', '18'].map((day) => `2026-05-${day}\tGhent to Antwerp, with a change in Brussels\t€ ${day}.50`),
  ],
  ['links keep their lines', ['tour', 'hostel', 'ferry'].map((page) => `https://choir.example/${'2026/'.repeat(8)}${page}`)],
  ['an address keeps its lines', ['Example Company', 'Harbour Street 4', 'Berlin']],
])('%s', (_name, lines, expected = lines) => expect(joinMailLines(lines.join('\n'))).toBe(expected.join('\n')))
