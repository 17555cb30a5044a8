import { expect, test } from 'vitest'
import { NOTHING_TYPED, STEP_PAUSE_MS, typeOn } from './undo-steps.ts'

/** Types a text letter by letter, and returns what each undo would take back. "|" is a pause. */
function stepsOf(text: string): string[] {
  const steps = ['']
  let [typed, at] = [NOTHING_TYPED, 1]
  for (const letter of text) {
    at += letter === '|' ? STEP_PAUSE_MS : 10
    if (letter === '|') continue
    const next = typeOn(typed, letter, at)
    typed = next.typed
    if (next.isNewStep) steps.push('')
    steps[steps.length - 1] += letter
  }
  return steps
}

test.each([
  ['One. Two “it!” Three', ['One. ', 'Two “it!” ', 'Three']],
  ['a line\nanother\n\nand more', ['a line', '\nanother', '\n\nand more']],
  ['some words without any end at all in sight', ['some words without any ', 'end at all in sight']],
  ['half| a thought', ['half', ' a thought']],
  ['Version 2.5 of it', ['Version 2.5 of it']],
  ['今日は。明日も。', ['今日は。', '明日も。']],
  ['文'.repeat(50), ['文'.repeat(40), '文'.repeat(10)]],
])('“%s” is undone by sentences, lines, some twenty letters and pauses', (text, steps) => {
  expect(stepsOf(text)).toEqual(steps)
})
