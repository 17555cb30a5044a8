/*
 * Checks how skills are read, named, found and listed, without touching the disk. Skills are made
 * up from ids such as `claude:pdf` and go through the real naming before they are looked up or
 * rendered, so these tests also notice when the two no longer fit together.
 */
import { expect, test } from 'vitest'
import { parseFrontmatter } from './front-matter.ts'
import { fairShareLength, renderSkillCatalog, trimDescriptionToEscapedLength } from './skill-catalog.ts'
import { truncateSkillContent } from './skill-content.ts'
import { qualifySkillNames, resolveSkillName } from './skill-names.ts'
import type { FoundSkill } from '../../base/skills/skill-record.ts'

/**
 * The `\r` after the text checks that the body comes back without white space at its end.
 */
const withValues = (...lines: string[]) => parseFrontmatter(['---', ...lines, '---', '', 'Do it.\r', ''].join('\n'))

test.each([
  [parseFrontmatter('# No front matter'), { reason: 'no-frontmatter' }],
  [parseFrontmatter('---\ndescription: a'), { reason: 'unterminated' }],
  [withValues('name: a'), { reason: 'no-description', keys: ['name'] }],
  [withValues('- description'), { reason: 'no-description', keys: [] }],
  [withValues('description: [a'), { reason: 'unparsable' }],
  [withValues('description: a', 'description: b'), { reason: 'unparsable', detail: 'Map keys must be unique at line 3, column 1' }],
  [withValues('description: Use when: converting files'), { description: 'Use when: converting files', body: 'Do it.' }],
  [withValues('description: "a: b"', 'name: " "', 'disable-model-invocation: "true"'), { description: 'a: b', modelInvocable: true }],
  [
    withValues('description: a', 'disable-model-invocation: true', 'user-invocable: false', 'compatibility: 3'),
    { keys: ['description', 'disable-model-invocation', 'user-invocable', 'compatibility'], modelInvocable: false, userInvocable: false },
  ],
])('front matter %#', (read, expected) => {
  expect(read).toMatchObject(expected)
  // A result may be `ok` only in the cases that expect no reason.
  expect(read).toMatchObject({ ok: !('reason' in expected) })
  expect(Object.keys(read)).not.toEqual(expect.arrayContaining(['compatibility', 'title']))
})

const found = (id: string, title?: string): FoundSkill => {
  // The part before the colon is the source's id. Without `-config` it is the source, so `agents`
  // and `agents-config` are two folders of equal rank.
  const [sourceId, name] = id.split(':')
  return {
    id,
    aliases: [id],
    name,
    title: title ?? name,
    description: `Does ${name}`,
    content: '',
    modelInvocable: true,
    userInvocable: true,
    skillDir: `/${sourceId}/${name}`,
    source: sourceId.replace('-config', ''),
    sourceId,
  }
}
const named = (...ids: string[]) => qualifySkillNames(ids.map((id) => found(id)))
/**
 * Gives one id if the name was resolved, and a list of ids if there are only suggestions.
 */
const asked = (ids: string[], name: string) => {
  const resolved = resolveSkillName(named(...ids), name)
  return 'skill' in resolved ? resolved.skill.id : resolved.suggestions
}

test('if names are the same, the better source keeps the plain one, and two equal sources both get longer names', () => {
  const names = (...ids: string[]) => named(...ids).map(({ qualifiedName }) => qualifiedName)
  // Case is ignored when names are compared, so `pdf` and `PDF` collide, while `web` has no rival
  // and stays short.
  expect(names('claude:pdf', 'codex:PDF', 'codex:web')).toEqual(['claude:pdf', 'codex:PDF', 'web'])
  expect(names('claude:pdf', 'codex:pdf', 'workspace:pdf')).toEqual(['claude:pdf', 'codex:pdf', 'pdf'])
  expect(names('agents:pdf', 'agents-config:pdf')).toEqual(['agents:pdf', 'agents:pdf'])
})

test('a skill is found by every name that only it has, and never guessed', () => {
  expect(asked(['claude:pdf', 'codex:pdf'], 'pdf')).toEqual(['claude:pdf', 'codex:pdf'])
  // The workspace's skill holds the plain name, and an exact qualified name is tried before the
  // looser passes that would find all three.
  expect(asked(['claude:pdf', 'codex:pdf', 'workspace:pdf'], 'pdf')).toBe('workspace:pdf')
  // Found by its alias, which is its id.
  expect(asked(['agents:pdf', 'agents-config:pdf'], 'agents-config:pdf')).toBe('agents-config:pdf')
  expect(asked(['claude:pdf'], 'PDF')).toBe('claude:pdf')
  expect(asked(['claude:pdf'], 'doc')).toEqual([])
  expect(resolveSkillName(qualifySkillNames([found('claude:pdf', 'PDF Tools')]), 'pdf tools')).toMatchObject({ skill: { name: 'pdf' } })
})

test('long instructions end with a complete line', () => {
  const limit = 40_000
  expect(truncateSkillContent('x'.repeat(limit))).toMatchObject({ truncated: false })
  // Without a line break there is no line to end at, so the text is cut right at the limit.
  expect(truncateSkillContent('x'.repeat(limit + 1)).content).toHaveLength(limit)
  expect(truncateSkillContent(`first\n${'x'.repeat(limit)}`)).toEqual({ content: 'first', truncated: true })
})

test('the catalog stays within its limit: descriptions get shorter, and then skills are left out', () => {
  expect(renderSkillCatalog([])).toEqual({ entries: [], omitted: 0, shortened: 0, xml: '<available_skills />' })
  const skills = qualifySkillNames([
    ...['a', 'b', 'a-much-longer-name', 'c'].map((name) => ({
      ...found(`claude:${name}`),
      description: '"Use" it & that <b>. '.repeat(9),
    })),
    { ...found('system:skill-creator'), description: 'Makes skills.' },
  ])
  const whole = renderSkillCatalog(skills)
  expect(whole).toMatchObject({ omitted: 0, shortened: 0 })
  expect(whole.entries.map(({ name }) => name)).toEqual([
    'system:skill-creator',
    'claude:a',
    'claude:a-much-longer-name',
    'claude:b',
    'claude:c',
  ])
  // A budget of exactly the full length must still shorten nothing, which fails if the cost of a
  // line break is counted wrongly.
  expect(renderSkillCatalog(skills, whole.xml.length).xml).toBe(whole.xml)
  for (let budget = whole.xml.length - 1; budget > 60; budget -= 13) {
    const { entries, omitted, shortened, xml } = renderSkillCatalog(skills, budget)
    expect(xml.length).toBeLessThanOrEqual(budget)
    expect(entries.length + omitted).toBe(skills.length)
    expect(shortened + omitted).toBeGreaterThan(0)
  }
  // The names and the wrapper leave 673 characters for descriptions. The short one takes 13, and
  // the other four, of 369 each once escaped, get 165 each.
  expect(renderSkillCatalog(skills, 900)).toMatchObject({ shortened: 4, entries: [{ description: 'Makes skills.' }, {}, {}, {}, {}] })
  // The wrapper takes 38 of the 110, which leaves 72. `claude:a` costs 32, the long name's 49 no
  // longer fit into the remaining 40, but `claude:b` does, and then 8 are left.
  expect(renderSkillCatalog(skills.slice(0, 4), 110).entries.map(({ name }) => name)).toEqual(['claude:a', 'claude:b'])
})

test('space is divided fairly, and measured in the written form', () => {
  // In the first case, 10 and 50 fit into their shares, and the 90 that remain go to the longest.
  // In the second, 250 divided by three is rounded down to 83. Infinity means that nothing has to
  // be cut.
  expect([fairShareLength([10, 50, 200], 150), fairShareLength([100, 100, 100], 250), fairShareLength([5], 5)]).toEqual([90, 83, Infinity])
  expect(trimDescriptionToEscapedLength('one two three', 9)).toBe('one two…')
  // Each `&` is written with five characters, so two fit into 10, and the ellipsis takes the place
  // of the second.
  expect(trimDescriptionToEscapedLength('&&&&', 10)).toBe('&…')
})
