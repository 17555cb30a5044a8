/*
 * Checks the kit's small functions by their results and its components by their static markup,
 * which needs no DOM. Many expectations are exact strings, so even a changed order of classes or
 * attributes fails them.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { createElement } from 'react'
import { expect, test } from 'vitest'
import { withHold, type WindowHold } from '../../hooks/use-hold-window.ts'
import { cn } from '../../lib/cn.ts'
import { markup } from '../vendor-mark.tsx'
import { getInitials } from './avatar.tsx'
import { Button } from './button.tsx'
import { FuzzyHighlight } from './fuzzy-highlight.tsx'
import { withShortNames } from './toast/toast-card.tsx'

// “ß” upper-cases to “SS”, which already fills both places, so the x of “xy” drops out. A tab does
// not part words, and a surrogate pair counts as one character.
test.each([
  ['Sea Otter', 'SO'],
  ['otter', 'O'],
  ['red fox cub', 'RF'],
  ['  sea   otter ', 'SO'],
  ['', ''],
  ['ßa xy', 'SS'],
  ['a\tb', 'A'],
  ['🦊 𝒳avier', '🦊𝒳'],
])('the initials of "%s" are "%s"', (name, initials) => expect(getInitials(name)).toBe(initials))

test('of classes that contradict each other the later one stays, the look’s own sizes among them', () => {
  // `text-read` and `text-2xs` are both sizes, so the first yields; the colour between them stays.
  expect(cn('text-read text-muted-foreground', 'text-2xs', false, 'shadow-sm', 'shadow-float-md')).toBe(
    'text-muted-foreground text-2xs shadow-float-md',
  )
})

test('matched runs of a label are marked', () => {
  // The cuts are 0, 1, 2, 4, 5 and 6, giving b, u, dg, e, t; the second and fourth are marked.
  const html = renderToStaticMarkup(createElement(FuzzyHighlight, { text: 'budget', ranges: [1, 2, 4, 5], matchClassName: 'm' }))
  expect(html).toBe('b<mark class="m">u</mark>dg<mark class="m">e</mark>t')
})

test('a button draws itself as its one child, and submits unless told otherwise', () => {
  const link = renderToStaticMarkup(createElement(Button, { asChild: true, size: 'sm' }, createElement('a', { href: '/' }, 'Home')))
  expect(link).toMatch(/^<a [^>]*data-slot="button"[^>]*>Home<\/a>$/)
  expect(link).toContain('data-size="sm"')
  // Without a `type`, HTML makes a button submit its form.
  expect(renderToStaticMarkup(createElement(Button, {}, 'Go'))).not.toContain('type=')
})

test('a long name in a notice is cut in its middle, so that what happened to it can be read', () => {
  expect(withShortNames('Moved “notes.md” to the Trash')).toBe('Moved “notes.md” to the Trash')
  // 203 characters become 57: the first 36, the ellipsis and the last 20, extension included.
  expect(withShortNames(`Moved “${'a'.repeat(200)}.md” to the Trash`)).toBe(`Moved “${'a'.repeat(36)}…${'a'.repeat(17)}.md” to the Trash`)
})

test('a dialog that comes back holds the window outside the ones in it', () => {
  const inner: WindowHold = { key: 'inner', ancestors: ['page', 'outer'] }
  const outer: WindowHold = { key: 'outer', ancestors: ['page'] }
  const setup: WindowHold = {}
  // `inner` names `outer` as an ancestor, so `outer` goes in before it, though it comes later.
  expect(withHold([setup, inner], outer)).toEqual([setup, outer, inner])
  expect(withHold([outer], inner)).toEqual([outer, inner])
})

test('a vendor’s mark takes the text’s colour and its box’s size', () => {
  const svg = '<svg width="1em" height="1em" style="flex:none"><title>V</title><path fill="#fff" style="x"/><path fill="#f00"/></svg>'
  // White turns into `currentColor` while red stays; the title and the root's own size and style
  // go.
  expect(markup(svg, true)).toBe('<svg class="size-full"><path fill="currentColor" style="x"/><path fill="#f00"/></svg>')
  expect(markup(svg, false)).toContain('fill="#fff"')
})
