import { expect, test } from 'vitest'
import { indexPageSource } from '../../../src/shared/page-editor/page-source.ts'
import { isScriptDriven, pageScriptsOf } from './page-scripts.ts'

/** Only the properties that the code reads. */
const element = (classes: string[], inner: string[] = [], selector = '') => {
  const one = (names: string[]) => ({ classList: names, matches: () => false, querySelector: () => null, querySelectorAll: () => [] })
  return {
    ...one(classes),
    matches: (asked: string) => asked.split(', ').includes(selector),
    querySelectorAll: () => [one(inner)],
  } as unknown as Element
}

test.each([
  ['a script that finds the part by its class', `<script>document.querySelector('.card')</script>`, element(['card']), true],
  ['a class of something in it', `<script>x.className = "row"</script>`, element([], ['row']), true],
  ['another name', `<script>find('.cards')</script>`, element(['cab']), false],
  ['data alone', `<script type="application/json">{"a": ".card"}</script>`, element(['card']), false],
  ['a drawing, where scripts run', `<script>1</script>`, element([], [], 'canvas'), true],
  ['a drawing, where none does', '', element([], [], 'canvas'), false],
])('whether scripts control a part: %s', (_name, source, part, isDriven) => {
  expect(isScriptDriven(pageScriptsOf(indexPageSource(source)), part)).toBe(isDriven)
})
