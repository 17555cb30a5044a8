import { expect, onTestFinished, test, vi } from 'vitest'
import { isIconlessThisSession, markIconlessThisSession } from './iconless-sites.ts'
import { destinationParts } from './link-destination.tsx'
import { mailtoAddress } from './mail-link.tsx'
import { isNamelessHost } from './nameless-host.ts'
import { MAX_TITLE_LENGTH, titleLabel } from './site-names.ts'

test('only the host of an address is emphasised, whatever name comes before it', () => {
  expect(destinationParts('https://bank.example:x@evil.example:8080/a?b#c')).toEqual({
    scheme: 'https://',
    credentials: 'bank.example:x@',
    authority: 'evil.example:8080',
    tail: '/a?b#c',
  })
  expect(destinationParts('mailto:a@b.example')).toMatchObject({ scheme: 'mailto:', credentials: '', authority: 'a@b.example' })
})

test.each([
  ['Choirs', undefined],
  ['Tour dates | Choirs', 'Tour dates'],
  ['choirs.example: Tour dates', 'Tour dates'],
  ['Tour - the dates', 'Tour - the dates'],
  ['word '.repeat(40), `${'word '.repeat(16).trim()}…`],
  ['🎵'.repeat(90), `${'🎵'.repeat(MAX_TITLE_LENGTH)}…`],
])('a page titled %j is labelled %j', (title, label) => {
  expect(titleLabel(title, 'https://www.choirs.example/tour')).toBe(label)
})

test('the address of a server on this computer stays, since its port tells it apart', () => {
  for (const host of ['localhost:4173', '127.0.0.1:4173', '[::1]:4173'])
    expect(titleLabel('Cycling shop', `http://${host}/`)).toBeUndefined()
})

test('mail addresses and hosts without a name are distinguished', () => {
  expect(['mailto:a@b.example', 'mailto:a@b.example?subject=x', 'a@b.example'].map(mailtoAddress)).toEqual([
    'a@b.example',
    undefined,
    undefined,
  ])
  expect(['localhost', '10.0.0.1', '[::1]', 'a.example'].map(isNamelessHost)).toEqual([true, true, true, false])
})

test('a site icon that failed without a network is requested again with one', () => {
  const own = new EventTarget()
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal('addEventListener', own.addEventListener.bind(own))
  vi.stubGlobal('navigator', { onLine: true })
  markIconlessThisSession('plain.example')
  vi.stubGlobal('navigator', { onLine: false })
  markIconlessThisSession('shop.example')
  const marked = () => ['plain.example', 'shop.example'].filter(isIconlessThisSession)
  expect(marked()).toEqual(['plain.example', 'shop.example'])
  own.dispatchEvent(new Event('online'))
  expect(marked()).toEqual(['plain.example'])
})
