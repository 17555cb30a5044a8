/*
 * Checks the path from a target to what happens when it is used: `destinationsOf` decides which
 * ways to open exist, `gesturesOf` ties them to mouse events, and `copiedValue` works out the text
 * for the clipboard. Stub services and plain event objects stand in for the window and the
 * browser, and arrays record what ran. The expected values therefore depend on order as well as
 * content.
 */
import type { MouseEvent } from 'react'
import { expect, test } from 'vitest'
import { currentOs, OS_CONVENTIONS } from '../../../../shared/os-conventions.ts'
import type { OpenTarget } from '../../../kit/tools/open-gestures.ts'
import { copiedValue } from './copied-value.ts'
import { destinationsOf } from './destinations.ts'
import { gesturesOf } from './gestures.ts'

/**
 * The name of an event property that differs by system, so it can be used as a computed key in the
 * events below.
 */
const commandKey = OS_CONVENTIONS[currentOs()].commandKey
/**
 * A minimal mouse event that counts calls of `preventDefault` in `taken`. `keys` is spread last,
 * so it overrides the defaults: `{ button: 1 }` gives a middle click without modifiers.
 */
const event = (keys: object = {}) => {
  const taken: string[] = []
  return {
    altKey: false,
    button: 0,
    ctrlKey: false,
    metaKey: false,
    shiftKey: false,
    preventDefault: () => void taken.push('taken'),
    taken,
    ...keys,
  }
}

test('a plain click, the command key, Shift and the middle button each open in their own way', () => {
  const ran: string[] = []
  const menus: unknown[] = []
  const destination = (id: string) => ({ id, label: id, run: () => void ran.push(id) })
  const gestures = gesturesOf(['open', 'openNewTab', 'openNewWindow'].map(destination), (rows) => void menus.push(rows.length))
  // These four clicks give the first four entries of `ran`. The last one holds both keys and
  // expects a tab, so the command key wins over Shift.
  for (const keys of [{}, { [commandKey]: true }, { shiftKey: true }, { shiftKey: true, [commandKey]: true }]) gestures.onClick(event(keys))
  const middle = event({ button: 1 })
  gestures.onAuxClick(middle as unknown as MouseEvent)
  // The right button must add nothing to `ran`, because its press belongs to `onContextMenu`.
  gestures.onAuxClick(event({ button: 2 }) as unknown as MouseEvent)
  // `opening` replaces only what a plain click does, so this adds 'row' and not 'open'.
  gestures.opening(() => void ran.push('row')).onClick(event())
  expect(ran).toEqual(['open', 'openNewTab', 'openNewWindow', 'openNewTab', 'openNewTab', 'row'])

  // With three destinations the menu gets three rows and the event is taken. With none, `showMenu`
  // isn't called and the event stays untouched, which leaves the browser's own menu in place.
  const right = event()
  gestures.onContextMenu(right as unknown as MouseEvent)
  const ordinary = event()
  gesturesOf([], () => void menus.push('none')).onContextMenu(ordinary as unknown as MouseEvent)
  expect([menus, middle.taken, right.taken, ordinary.taken]).toEqual([[3], ['taken'], ['taken'], []])
})

const page = (url: string): OpenTarget => ({ kind: 'page', url })
// Each row holds the name, the target, whether the window has tabs, and the expected ids in menu
// order.
test.each<[string, OpenTarget, boolean, string[]]>([
  ['a page', page('https://a.test'), true, ['open', 'openNewTab', 'openNewWindow', 'openOutside', 'copy']],
  ['a page named in a dialog', page('https://a.test'), false, ['openOutside', 'copy']],
  ['a mail address', page('mailto:a@b.test'), true, ['openOutside', 'copy']],
  ['a script', page('javascript:alert(1)'), true, []],
  ['a file', { kind: 'path', path: '/a' }, true, ['open', 'openNewTab', 'openNewWindow', 'reveal', 'copy']],
  ['a screen without a name outside', { kind: 'screen', href: '/activity' }, true, ['open', 'openNewTab', 'openNewWindow']],
])('%s offers what works', (_, target, hasTabs, ids) => {
  // Only the ids are compared, so the services do nothing. A null `window` stands for a place
  // without tabs, where the three ways to open inside the app drop out.
  const nothing = () => {}
  const window = hasTabs ? { openPage: nothing, openPath: nothing, openScreen: nothing } : null
  const services = { copy: nothing, openOutside: nothing, reveal: nothing, window }
  expect(destinationsOf(target, undefined, services).map(({ id }) => id)).toEqual(ids)
})

test('a path that a chat named is copied as its path on this computer, or as it was named', async () => {
  const places: Record<string, string> = { 'notes/C#': '/home/me/notes/C#', 'workspace:/a.md': '/w/a.md' }
  // A rejection becomes its message, so that failures can be compared in the same list as copied
  // paths.
  const copied = async (path: string, chatId?: string) =>
    copiedValue({ kind: 'path', path, ...(chatId === undefined ? {} : { chatId }) }, path, async (asked) => places[asked]).catch(
      (error: Error) => error.message,
    )
  // `places` has no key with a final slash, so the first result shows that the slash is dropped
  // before the lookup. Without a chat the path is copied as written, slash included, and an
  // unknown path of a chat falls back to its own name.
  expect(await Promise.all([copied('notes/C#/', 'c'), copied('notes/C#/'), copied('gone.md', 'c')])).toEqual([
    '/home/me/notes/C#',
    'notes/C#/',
    'gone.md',
  ])
  // A `workspace:` path is looked up even without a chat. If nothing is found it rejects, where a
  // chat's path would be copied as named.
  expect([await copied('workspace:/a.md'), await copied('workspace:/b.md')]).toEqual([
    '/w/a.md',
    'No file on this computer at workspace:/b.md',
  ])
})
