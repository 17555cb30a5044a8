/*
 * Checks small pure functions and simple components without a browser: components are rendered to
 * static HTML and compared as text.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { createElement } from 'react'
import { expect, test } from 'vitest'
import { withHold, type WindowHold } from '../hooks/use-hold-window.ts'
import { cn } from '../tools/cn.ts'
import { markup } from './vendor-mark.tsx'
import { getInitials } from './avatar.tsx'
import { Button } from './button.tsx'
import { FuzzyHighlight } from './fuzzy-highlight.tsx'
import { withShortNames } from './toast/toast-card.tsx'

// The first two words count. Only spaces separate words here, so a tab doesn't. "ß" becomes "SS"
// in upper case, and characters outside the basic plane must not be cut in half.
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

// `text-read` and `text-2xs` are both sizes, so the later one wins, while the colour between them
// stays.
test('of contradicting classes the later one is kept, including the app’s own sizes', () => {
  expect(cn('text-read text-muted-foreground', 'text-2xs', false, 'shadow-sm', 'shadow-float-md')).toBe(
    'text-muted-foreground text-2xs shadow-float-md',
  )
})

// The ranges are pairs of start and end, with the end excluded: 1 to 2 is "u" and 4 to 5 is "e".
test('matches in a label are marked', () => {
  const html = renderToStaticMarkup(createElement(FuzzyHighlight, { text: 'budget', ranges: [1, 2, 4, 5], matchClassName: 'm' }))
  expect(html).toBe('b<mark class="m">u</mark>dg<mark class="m">e</mark>t')
})

test('a button can render as its only child, and submits unless told otherwise', () => {
  const link = renderToStaticMarkup(createElement(Button, { asChild: true, size: 'sm' }, createElement('a', { href: '/' }, 'Home')))
  expect(link).toMatch(/^<a [^>]*data-slot="button"[^>]*>Home<\/a>$/)
  expect(link).toContain('data-size="sm"')
  // HTML treats a button without a `type` as a submit button.
  expect(renderToStaticMarkup(createElement(Button, {}, 'Go'))).not.toContain('type=')
})

test('a long name in a notice is shortened in the middle, so that the rest can be read', () => {
  expect(withShortNames('Moved “notes.md” to the Trash')).toBe('Moved “notes.md” to the Trash')
  // Of the 203 characters, the first 36 and the last 20 are kept, so the file extension survives.
  expect(withShortNames(`Moved “${'a'.repeat(200)}.md” to the Trash`)).toBe(`Moved “${'a'.repeat(36)}…${'a'.repeat(17)}.md” to the Trash`)
})

test('a restored dialog holds the window outside the ones in it', () => {
  const inner: WindowHold = { key: 'inner', ancestors: ['page', 'outer'] }
  const outer: WindowHold = { key: 'outer', ancestors: ['page'] }
  const setup: WindowHold = {}
  // `outer` is restored after `inner` but goes before it, because `inner` lists it as an ancestor.
  expect(withHold([setup, inner], outer)).toEqual([setup, outer, inner])
  expect(withHold([outer], inner)).toEqual([outer, inner])
})

test('a vendor’s icon has the text’s colour and its box’s size', () => {
  const svg = '<svg width="1em" height="1em" style="flex:none"><title>V</title><path fill="#fff" style="x"/><path fill="#f00"/></svg>'
  // Only the white fill becomes the text's colour. The title and the root's own size and style are
  // dropped.
  expect(markup(svg, true)).toBe('<svg class="size-full"><path fill="currentColor" style="x"/><path fill="#f00"/></svg>')
  expect(markup(svg, false)).toContain('fill="#fff"')
})
