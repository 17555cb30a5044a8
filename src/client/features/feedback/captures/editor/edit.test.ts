import { expect, test } from 'vitest'
import { afterPress, elementsAt, NO_EDIT, type Edit, type Press, type Tool } from './edit.ts'

const element = (label: string, x: number, y: number, w: number, h: number) => ({ h, label, w, x, y })
const BUTTON = element('button', 10, 10, 20, 10)
const TOOLBAR = element('toolbar', 0, 0, 100, 40)
const WINDOW = element('window', 0, 0, 800, 600)

test('the elements under a point are sorted from the smallest outwards, each place once', () => {
  const wrapper = { ...BUTTON, label: 'wrapper' }
  const elements = [WINDOW, TOOLBAR, wrapper, BUTTON, element('elsewhere', 31, 10, 5, 5)]
  expect(elementsAt(elements, { x: 30, y: 20 }).map(({ label }) => label)).toEqual(['wrapper', 'toolbar', 'window'])
  expect(elementsAt(elements, { x: 801, y: 0 })).toEqual([])
})

const CLICK: Press = { from: { x: 50, y: 40 }, to: { x: 50, y: 46 } }
const DRAG: Press = { from: { x: 50, y: 40 }, to: { x: 20, y: 80 } }
const SPANNED = { h: 40, w: 30, x: 20, y: 40 }
const CROPPED: Edit = { crop: { h: 1, w: 2, x: 3, y: 4 }, marks: [] }
test.each<[string, Tool, Press, Edit, Edit]>([
  ['a click crops to the element', 'crop', CLICK, NO_EDIT, { crop: { h: 10, w: 20, x: 10, y: 10 }, marks: [] }],
  ['a click takes a crop away', 'crop', CLICK, CROPPED, NO_EDIT],
  ['a drag takes the place of a crop', 'crop', DRAG, CROPPED, { crop: SPANNED, marks: [] }],
  ['a click draws nothing', 'box', CLICK, CROPPED, CROPPED],
  ['a drag draws an arrow that way', 'arrow', DRAG, NO_EDIT, { marks: [{ kind: 'arrow', ...DRAG }] }],
  ['a drag blurs what it spans', 'blur', DRAG, CROPPED, { ...CROPPED, marks: [{ kind: 'blur', rect: SPANNED }] }],
])('%s', (_, tool, press, before, after) => {
  expect(afterPress(before, tool, press, BUTTON)).toEqual(after)
})
