/*
 * Lets an agent's commands write to a letter that somebody else has changed since the agent read
 * it. The order is the same throughout: the agent reads the letter, the other version is written,
 * and then the agent's command runs in a turn of its own. What counts is which words the file
 * holds afterwards, and whether the agent hears of it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openWriter, type Writer } from '../seen-files.fixture.ts'

let writer: Writer
beforeEach(async () => {
  writer = await openWriter()
})
afterEach(() => writer.close())

/**
 * The empty last line makes the joined text end with a line break, which `written` needs to have
 * `END` on a line of its own.
 */
const LETTER = ['Dear Margaret,', '', 'The garden is lovely.', '', 'Yours, Tom', '']
/**
 * Changes a copy, so that `LETTER` stays the same for every row.
 */
const letter = (change: (lines: string[]) => void = () => {}) => {
  const lines = Array.from(LETTER)
  change(lines)
  return lines.join('\n')
}
const SENTENCE = 'The roses are out.'
/**
 * The sentence goes in at index 3, right below the line about the garden, and so away from the
 * postscript at index 5.
 */
const withSentence = letter((lines) => lines.splice(3, 0, SENTENCE))
const WITH_POSTSCRIPT = letter((lines) => lines.splice(5, 0, 'P.S. Bring a hat.'))
const written = (text: string) => `cat > letter.md <<'END'\n${text}END`
const overwriting = written(WITH_POSTSCRIPT)

// Each row has the command, what the file holds by the time it runs, words that have to be there
// afterwards, and whether the agent is told.
test.each<[what: string, command: string, found: string, holds: string[], isTold: boolean]>([
  ['written meanwhile come back beside the agent’s', overwriting, withSentence, [SENTENCE, 'P.S. Bring a hat.'], true],
  [
    'written at the same place as the agent’s stand beside them',
    overwriting,
    letter((lines) => lines.splice(5, 0, SENTENCE)),
    [SENTENCE, 'P.S. Bring a hat.'],
    true,
  ],
  [
    'written elsewhere come back, although both have changed another line',
    written(letter((lines) => lines.splice(2, 1, 'The garden is green.'))),
    letter((lines) => lines.splice(2, 3, 'The garden is full.', '', 'Yours, Tom', SENTENCE)),
    ['The garden is green.', SENTENCE],
    true,
  ],
  ['that an appending command leaves are told to nobody', `echo 'P.S. Hat.' >> letter.md`, withSentence, [SENTENCE, 'P.S. Hat.'], false],
  ['that a program has read are its own to change', `sed -i 's/roses/tulips/' letter.md`, withSentence, ['The tulips are out.'], false],
  ['that a program takes out stay away and are told', `sed -i '/roses/d' letter.md`, withSentence, [letter()], true],
  ['that a copy replaces stay away and are told', 'cp old.md letter.md', withSentence, ['An old letter'], true],
  [
    'that both have changed are kept and told',
    overwriting,
    letter((lines) => lines.splice(4, 1, 'Yours ever, Tom and Jo')),
    ['P.S. Bring a hat.'],
    true,
  ],
])('words %s', async (_, command, found, holds, isTold) => {
  writer.write('letter.md', letter())
  writer.write('old.md', 'An old letter\n')
  // From here on the agent knows the letter as it was, which is the version that both sides have
  // changed.
  await writer.turn(writer.bash('cat letter*'))
  writer.write('letter.md', found)
  const [text] = await writer.turn(writer.bash(command))
  for (const words of holds) expect(writer.read('letter.md')).toContain(words)
  // There are two wordings, one for words that were put back and one for a version that was only
  // kept. The text stands beside the result so that a failure shows what was said.
  expect([text?.includes('[Somebody else') || text?.includes('letter.md held'), text]).toEqual([isTold, expect.any(String)])
})

test('what the agent had edited beside others’ words stands there once after it has written the whole text', async () => {
  writer.write('letter.md', letter())
  await writer.turn(writer.bash('cat *'))
  writer.write('letter.md', withSentence)
  const edit = { oldString: 'Yours, Tom', newString: 'Yours, Tom\nP.S. Bring a hat.' }
  // The edit puts the postscript beside the unread sentence. The command then writes the agent's
  // whole text, which has the postscript but lacks the sentence.
  await writer.turn(writer.call('edit_file', 'letter.md', edit), writer.bash(written(WITH_POSTSCRIPT.replace('lovely', 'green'))))
  expect(writer.read('letter.md')).toBe(withSentence.replace('lovely', 'green').replace('Tom\n', 'Tom\nP.S. Bring a hat.\n'))
})
