import { growthOf, LINEAR_GROWTH } from '../growth.fixture.ts'
import { expect, test } from 'vitest'
import { appMentionToken, splitAppMentions } from './app-mentions.ts'
import { dictatedToken, splitDictatedText, stripDictatedMarks } from './dictated.ts'
import { isWebPage, markdownLinkText, splitLinks, splitMarkdownLinks } from './links.ts'
import { nameSkills, renderSkillMentionsAsText, skillMentionToken, splitSkillMention, splitSkillText } from './skill-mentions.ts'

const text = (words: string) => ({ kind: 'text', text: words })

test.each(['report', 'my skills:weekly (draft)', '100%', '[a]'])('the skill %s is read back from its token', (name) => {
  const line = `use ${skillMentionToken(name)} now`
  expect(splitSkillMention(line)).toEqual([text('use '), { kind: 'skill', name }, text(' now')])
  expect(renderSkillMentionsAsText(line)).toBe(`use /${name} now`)
  expect(nameSkills(`use ${skillMentionToken(`agents-config:${name}`)} now`)).toBe(`use /${name} now`)
})

test('a mention whose label names another skill stays text', () => {
  const line = '[/safe](skill:other) [/a](skill:%)'
  expect(splitSkillMention(line)).toEqual([text(line)])
  expect(renderSkillMentionsAsText(line)).toBe(line)
})

test.each([
  ['/report, then (/a:b-c).', ['report', 'a:b-c']],
  ['in /usr/bin, /tmp/x, /notes.md, 1/2 and https://x.test/a', []],
])('the plain mentions of %s', (line, names) => {
  expect(splitSkillText(line).flatMap((segment) => (segment.kind === 'slash' ? segment.name : []))).toEqual(names)
})

test.each(['plain', 'a </dictated> b & [/x](skill:x) &lt; [l](https://x.test)'])('dictated text %s is read back', (words) => {
  const line = `typed ${dictatedToken(words)}`
  expect(splitDictatedText(line)).toEqual([
    { dictated: false, text: 'typed ' },
    { dictated: true, text: words },
  ])
  expect(splitSkillMention(line)).toEqual([text(line)])
  expect(stripDictatedMarks(line)).toBe(`typed ${words}`)
})

test.each([
  ['words', 'https://x.test/a_(b)?c=d'],
  ['a [b] \\ c', 'https://x.test/((('],
  ['drive', 'C:\\a\\b'],
])('the link of %s to %s is read back', (label, href) => {
  const written = markdownLinkText(label, href)
  expect(splitMarkdownLinks(`see ${written}.`)).toEqual([text('see '), { kind: 'link', label, href, written }, text('.')])
})

test.each([
  ['see https://x.test/a_(b), or (https://y.test/c).', ['https://x.test/a_(b)', 'https://y.test/c']],
  ['www.x.test! [it](mailto:a@x.test) “https://z.test”', ['https://www.x.test', 'mailto:a@x.test', 'https://z.test']],
  ['请看https://x.test/a。然后（www.x.test）', ['https://x.test/a', 'https://www.x.test']],
  ['https:// and xhttps://x.test', []],
])('the links of %s', (line, hrefs) => {
  const segments = splitLinks(line)
  expect(segments.flatMap((segment) => (segment.kind === 'link' ? segment.href : []))).toEqual(hrefs)
  expect(segments.map((segment) => (segment.kind === 'link' ? segment.written : segment.text)).join('')).toBe(line)
})

test('only links to apps are app mentions', () => {
  const other = 'ask [Mail](https://x.test) or '
  expect(splitAppMentions(`${other}${appMentionToken('Mail [work]', 'mail')}`)).toEqual([
    text(other),
    { kind: 'app', app: { name: 'Mail [work]', slug: 'mail' } },
  ])
})

test.each([
  ['https://x.test', true],
  ['HTTP://x.test', true],
  ['javascript:alert(1)', false],
  ['tesselwick://app/mail', false],
  ['/a', false],
])('%s is a web page: %s', (href, is) => {
  expect(isWebPage(href)).toBe(is)
})

test.each(['[', '[/a](skill:', '[a](', '[a](b', '\\', '/a,', '<dictated>', 'www.', 'http://(', '/a ', '&', 'https://x.test/)'])(
  'a line of %s takes time in proportion to its length',
  async (piece) => {
    for (const split of [splitSkillText, splitLinks, splitAppMentions, splitDictatedText])
      expect(await growthOf((size) => split(piece.repeat(size / piece.length)))).toBeLessThan(LINEAR_GROWTH)
  },
)
