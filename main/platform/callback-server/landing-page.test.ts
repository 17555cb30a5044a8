/*
 * Checks the landing pages as a browser would see them: each page is rendered to a string, parsed
 * with parse5 and compared by its title, text, tags and attributes. One test covers the wording of
 * each outcome, the other feeds hostile names into the places where text from outside ends up.
 */
import { parse, type DefaultTreeAdapterTypes } from 'parse5'
import { expect, test } from 'vitest'
import type { LandingPage } from '../sign-in/callbacks.ts'
import { renderIndex, renderOutcome } from './landing-page.ts'

const service = { name: 'Calendar' }

// In each row the first string is the exact title, and the rest must occur somewhere in the text.
test.each<[LandingPage, title: string, ...words: string[]]>([
  [{ kind: 'signed-in', service, email: 'a@b.c' }, 'Signed in', "You're signed in", 'a@b.c'],
  [{ kind: 'connected', service }, 'Calendar connected', 'Calendar is connected'],
  [{ kind: 'declined', service, signIn: true }, 'Sign-in canceled', 'There was a problem signing in'],
  [{ kind: 'declined', service }, 'Not connected', 'There was a problem connecting to Calendar'],
  [{ kind: 'declined', service, headline: 'No access given' }, 'Not connected', 'No access given'],
  [{ kind: 'opened' }, 'Tesselwick is open', 'You can close this tab.'],
  [{ kind: 'connected', service, isInApp: true }, 'Calendar connected', 'Calendar is connected', 'You can close this tab.'],
  [{ kind: 'failed', connecting: 'Calendar', reference: '12ab' }, 'Sign-in failed', 'connecting to Calendar', '12ab'],
])('%o is shown as "%s"', (page, title, ...words) => {
  const { text, title: drawn } = read(renderOutcome(page))
  expect(drawn).toBe(title)
  for (const word of words) expect(text).toContain(word)
  // A page has either the button or the closing note, never both and never neither.
  expect(text.includes('Open Tesselwick')).toBe(!text.includes('close this tab'))
})

test('the name of a service or an account never becomes part of the page’s code', () => {
  const name = `"><script>alert(1)</script><img src=x onerror='alert(2)'>&amp;`
  // The first mark has an accepted image prefix, so it reaches the src attribute and relies on the
  // escaped quotes. The second fails the prefix check, so no image is drawn.
  const pages: LandingPage[] = [
    { kind: 'connected', email: name, service: { name, mark: `data:image/png,"onload="alert(3)` } },
    { kind: 'connected', email: name, service: { name, mark: 'https://evil.test/pixel' } },
    { kind: 'declined', headline: name, service: { name } },
    { kind: 'failed', connecting: name, reference: name },
  ]
  for (const page of pages) {
    const { attributes, tags, text } = read(renderOutcome(page))
    expect(text).toContain(name)
    expect(tags).not.toContain('script')
    expect(attributes.filter(([attribute, value]) => attribute.startsWith('on') || value.startsWith('https'))).toEqual([])
  }
  expect(read(renderIndex([{ label: name, address: name }])).tags).not.toContain('script')
})

function read(markup: string) {
  const tags: string[] = []
  const attributes: [string, string][] = []
  let title = ''
  // Walks the tree depth first and fills the lists on the way. The title's words are part of the
  // returned text too.
  const textOf = (node: DefaultTreeAdapterTypes.Node): string => {
    if (node.nodeName === '#text') return (node as DefaultTreeAdapterTypes.TextNode).value
    if ('tagName' in node) {
      tags.push(node.tagName)
      attributes.push(...node.attrs.map(({ name, value }): [string, string] => [name, value]))
    }
    const text = 'childNodes' in node ? node.childNodes.map(textOf).join('') : ''
    if (node.nodeName === 'title') title = text
    return text
  }
  const text = textOf(parse(markup))
  return { attributes, tags, text, title }
}
