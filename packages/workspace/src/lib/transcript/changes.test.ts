/*
 * Checks the wording of the cards that tell what a turn changed in apps, memories, skills,
 * projects and chats, and which version of a file a reply's card shows. Small builders make the
 * changes, and the tables pair them with the exact English text. The last test builds a whole
 * transcript, because the version to show depends on later messages as well.
 */
import { expect, test } from 'vitest'
import type { ChatChange, ProjectFieldChange, SetupChange } from '../session-message/data-parts/turn-notes.ts'
import { cardFileVersions } from './card-file-versions.ts'
import { chatChangesHeading } from './chat-changes.ts'
import { projectChangeLines, projectChangesHeading, projectLookBefore, setupChangeSentence, setupChangesHeading } from './setup-changes.ts'
import { createSession, note } from './transcript.fixture.ts'

test.each([
  ['app', 'added', 'Added the Linear app.'],
  ['app', 'removed', 'Removed the Linear app.'],
  ['memory', 'added', 'Saved Linear.md to your memories.'],
  ['memory', 'changed', 'Updated Linear.md in your memories.'],
  ['memory', 'removed', 'Removed Linear.md from your memories.'],
  ['skill', 'added', 'Created the /Linear skill.'],
  ['project', 'changed', 'Updated the Linear project.'],
] as const)('%s %s: %s', (kind, change, sentence) => {
  // The sentence comes in three pieces around the label. They are joined here without spaces, so
  // the pieces must bring their own.
  const { after, before, label } = setupChangeSentence({ change, kind, name: 'Linear' })
  expect(before + label + after).toBe(sentence)
})

const setup = (...changes: SetupChange['change'][]) => changes.map((change) => ({ change }))
// If all changes are of one kind, the heading uses its verb. Two added and one removed have no
// verb in common, so they become 'Changed 3 memories'. A single item is written as 'a', not as 1.
test.each([
  ['memory', setup('added', 'added'), 'Saved 2 memories'],
  ['memory', setup('added', 'added', 'removed'), 'Changed 3 memories'],
  ['skill', setup('added'), 'Created a skill'],
] as const)('a card about changed %s has the heading %s: %s', (kind, changes, heading) => {
  expect(setupChangesHeading(kind, changes)).toBe(heading)
})

const project = (name: string, ...fields: ProjectFieldChange[]) => ({ change: 'changed' as const, fields, name })
const renamed: ProjectFieldChange = { field: 'name', before: 'Sun', after: 'Moon' }
const recolored: ProjectFieldChange = { field: 'color', before: null, after: 'red' }
const marked: ProjectFieldChange = { field: 'emoji', before: '🌞', after: '🌙' }
/**
 * Moves a project away if `isAway` is true and brings it back if not; `before` is always the
 * opposite.
 */
const put = (isAway: boolean): ProjectFieldChange => ({ field: 'retired', before: !isAway, after: isAway })
// A heading is specific as long as one description fits all the changes, and falls back to
// 'Changed' if they are mixed, such as a rename beside a new color. A change to a field like
// `about` has no wording of its own.
test.each([
  ['Renamed 2 projects', [project('Moon', renamed), project('Sea', renamed)]],
  ['Changed 2 projects', [project('Moon', renamed), project('Sea', recolored)]],
  ['Changed the icon and color of Moon', [project('Moon', marked, recolored)]],
  ['Changed the colors of 10 projects', Array.from({ length: 10 }, () => project('Moon', recolored))],
  ['Changed 2 projects', [{ change: 'added' as const, name: 'Moon' }, project('Sea', put(true))]],
  ['Deleted a project', [project('Moon', put(true))]],
  ['Brought back a project', [project('Moon', put(false))]],
  ['Changed a project', [project('Moon', { field: 'about', before: null, after: 'Launch' })]],
])('a card about projects has the heading %s', (heading, changes) => {
  expect(projectChangesHeading(changes)).toBe(heading)
})

test('a project shows what changed, and how it looked before', () => {
  // Emoji and color share one line, while the rename and the deletion get their own.
  expect(projectChangeLines(project('Moon', marked, recolored, renamed, put(true)))).toEqual([
    { kind: 'look', words: 'Emoji and color updated' },
    { kind: 'renamed', before: 'Sun', after: 'Moon' },
    { kind: 'deleted', words: 'Deleted' },
  ])
  // For a new project, the rename isn't listed, since there was no earlier state to compare with.
  expect(projectChangeLines({ ...project('Moon', renamed), change: 'added' })).toEqual([{ kind: 'created', words: 'New project' }])
  const now = { name: 'Moon', color: 'red', emoji: '🌙' }
  // The color was null before, so the earlier look has none. `toEqual` treats a missing property
  // and an undefined one alike.
  expect(projectLookBefore(now, [renamed, recolored, marked, put(true)])).toEqual({ name: 'Sun', emoji: '🌞' })
})

/**
 * By default a chat is archived; `more` overrides single fields of that change.
 */
const change = (chat: string, more: Partial<ChatChange>) => ({ chat, field: 'archived', before: false, after: true, ...more }) as ChatChange
const moved = (chat: string, after: string | null) => change(chat, { field: 'project', before: 'p0', after })
// Chats are counted, not changes: four changes to `a` and `b` still make 2 chats. Moves share the
// heading 'Moved' only if they lead to the same project; with `p1` and `p2` it becomes
// 'Organized'.
test.each([
  ['Archived 2 chats', [change('a', {}), change('b', {})]],
  ['Organized 2 chats', [change('a', {}), change('b', {}), change('a', { field: 'starred' }), change('b', { field: 'starred' })]],
  ['Organized 2 chats', [moved('a', 'p1'), moved('b', 'p2')]],
  ['Moved 2 chats', [moved('a', 'p1'), moved('b', 'p1')]],
  ['Removed a chat from its project', [moved('a', null)]],
  ['Removed 2 chats from their projects', [moved('a', null), moved('b', null)]],
])('a card about chats has the heading %s', (heading, changes) => {
  expect(chatChangesHeading(changes)).toBe(heading)
})

test('a card shows the version that its message handed over, even for files with the same name', () => {
  const session = createSession()
  // Every file has the same `path`, so `hostPath` alone tells the two apart.
  const file = (hostPath: string, hash: string, more = {}) => ({ path: 'a.md', hostPath, hash, size: 1, ...more })
  const versions = (files: ReturnType<typeof file>[], kind?: 'restored') =>
    session.agent([note('fileVersions', { device: 'd', files, ...(kind && { kind }) })]).id
  const first = versions([file('/x/a.md', '1', { number: 1, copy: '/v/1' })])
  const other = versions([file('/y/a.md', '1', { number: 1 })])
  const second = versions([file('/x/a.md', '2', { number: 2 })])
  // A restored version counts as the newest state of `/x/a.md` but gets no entry of its own. Both
  // earlier messages are therefore compared with hash 3.
  versions([file('/x/a.md', '3', { number: 3 })], 'restored')
  // The first message has a saved copy and shows that, so it isn't marked as changed. The second
  // has none and can only say that the file changed since.
  expect(cardFileVersions(session.transcript())).toEqual(
    new Map([
      [first, new Map([['a.md', { changedSince: false, copy: '/v/1', number: 1 }]])],
      [second, new Map([['a.md', { changedSince: true, number: 2 }]])],
    ]),
  )
  // `/y/a.md` has one version, which is still current, so its card shows the file as it is now and
  // needs no entry.
  expect(cardFileVersions(session.transcript()).has(other)).toBe(false)
})
