/*
 * Runs the upgrades of the person's folders on real files in temporary workspaces, then checks the
 * files, records or permissions that result. Several tests repeat a step or start from a
 * half-finished state, because a launch can end at any point and the next one must neither lose
 * nor overwrite anything.
 */
import { readFileSync, utimesSync } from 'node:fs'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import path from 'node:path'
import { expect, test } from 'vitest'
import { readProjectsNow } from '../../projects/projects/read-projects.ts'
import { oldFiles } from '../old-files.fixture.ts'
import { moveOutOfDataDir } from './move-out.ts'
import { convertProjectsToProjectFiles } from './project-files.ts'
import { moveProjectFolders } from './project-folders.ts'
import { moveProjectFrontMatterToStore } from './project-front-matter.ts'
import { moveTopicsToProjects } from './topics.ts'

// Covers three cases. `Garden` has no rival, so its folder moves and its text becomes `AGENTS.md`.
// `Tour` exists as a project already, so the topic stays where it was. `Both` holds an old and a
// new file, and neither replaces the other.
test('a topic becomes a project, unless the person has one with that name, and then both stay', () => {
  const { given, texts } = oldFiles({
    'Topics/Tour/TOPIC.md': 'Old tour',
    'Topics/Garden/TOPIC.md': 'Garden',
    'Projects/Tour/AGENTS.md': 'New tour',
    'Projects/Both/TOPIC.md': 'a',
    'Projects/Both/AGENTS.md': 'b',
  })
  const { left } = moveTopicsToProjects(given)
  // The comparison includes the order: what stays in `Topics` is reported before what stays in
  // `Projects`.
  expect(left.map(({ where }) => path.relative(given.rootDir, where))).toEqual(['Topics/Tour', 'Projects/Both/TOPIC.md'])
  expect(texts()).toEqual({
    'Topics/Tour/TOPIC.md': 'Old tour',
    'Projects/Garden/AGENTS.md': 'Garden',
    'Projects/Tour/AGENTS.md': 'New tour',
    'Projects/Both/TOPIC.md': 'a',
    'Projects/Both/AGENTS.md': 'b',
  })
})

test('hidden files become visible to the person, and existing files are not overwritten', () => {
  const { at, given, texts } = oldFiles({
    '.tesselwick/skills/pdf/SKILL.md': 'old',
    '.tesselwick/skills/map/SKILL.md': 'map',
    '.tesselwick/skills/.DS_Store': '',
    'Skills/pdf/SKILL.md': 'new',
  })
  const move = () => moveOutOfDataDir({ ...given, from: at('.tesselwick/skills'), name: 'Skills' })
  const moves = [{ from: at('.tesselwick/skills/map'), to: at('Skills/map') }]
  const left = [{ where: at('.tesselwick/skills/pdf'), reason: '“Skills” already has something else named “pdf”.' }]
  // `Skills` exists, so the entries move one by one: `map` is free and `pdf` is taken. The count
  // of 1 also shows that `.DS_Store` isn't treated as the person's file.
  expect(move()).toEqual({ done: [`moved 1 to ${at('Skills')}`], left, moves })
  // By now `map` has left the hidden folder, so a second run moves nothing and reports only `pdf`
  // again.
  expect(move()).toEqual({ done: [], left, moves: [] })
  // A partial match, because `.DS_Store` is still in the hidden folder, which isn't cleared away
  // while `pdf` is left in it.
  expect(texts()).toMatchObject({ '.tesselwick/skills/pdf/SKILL.md': 'old', 'Skills/pdf/SKILL.md': 'new', 'Skills/map/SKILL.md': 'map' })
})

const HIDDEN = {
  'Projects/Tour/.tesselwick/settings.json': {
    id: 'tour',
    createdAt: '2025-03-03T09:30:00.000Z',
    emoji: '🌊',
    folders: { a: { path: '/home/sam/Tour' } },
  },
  'Projects/Tour/instructions.md': 'Be calm.\n',
}
const device = ({ deviceId }: { deviceId: string }) => DeviceIdSchema.parse(deviceId)

test('a project’s hidden files become its record, even if a launch ended before they were deleted', () => {
  const { given, permissions, texts } = oldFiles(HIDDEN)
  const projects = { device: device(given), rootDir: given.rootDir }
  convertProjectsToProjectFiles({ ...projects, old: given.old })
  const converted = texts()
  // Recreates a launch that ended after writing `AGENTS.md` but before deleting the hidden files.
  // The text equals what the conversion computes again, so the file isn't mistaken for the
  // person's own and the work is completed.
  const again = oldFiles({ ...HIDDEN, 'Projects/Tour/AGENTS.md': converted['Projects/Tour/AGENTS.md'] })
  convertProjectsToProjectFiles({ ...again.given, device: device(again.given) })
  expect(again.texts()).toEqual(converted)

  // The conversion only named the granted folder in the front matter of `AGENTS.md`. This step
  // takes it from there into the computer's permissions, so the file ends up with just the
  // instructions.
  expect(moveProjectFolders(given)).toEqual({ moved: 1 })
  expect(permissions()).toMatchObject({ projects: { tour: { folders: [{ path: '/home/sam/Tour' }] } } })
  expect(texts()).toEqual({ 'Projects/Tour/.tesselwick-project': 'tour\n', 'Projects/Tour/AGENTS.md': 'Be calm.\n' })
  expect(readProjectsNow(given.rootDir, projects.device)).toMatchObject([{ id: 'tour', emoji: '🌊', instructions: 'Be calm.' }])
})

test('folders that a project’s file names are granted once, but never those of a workspace from elsewhere', () => {
  const named = { 'Projects/Tour/AGENTS.md': '---\nfolders:\n  - /home/sam\n---\n\nBe calm.\n' }
  // The fixture's defaults would allow the grant, and each round changes one fact, so either is
  // enough to refuse it.
  for (const facts of [{ takesRights: false }, { isFirstTimeHere: true }]) {
    const { given, permissions } = oldFiles(named, facts)
    expect(moveProjectFolders(given)).toEqual({ moved: 0 })
    // The same at later launches, when the computer knows the workspace.
    expect(moveProjectFolders({ ...given, isFirstTimeHere: false, takesRights: true })).toEqual({ moved: 0 })
    expect(permissions()).not.toHaveProperty('projects')
  }
})

test('instructions changed by an earlier version are imported into the project’s record, but not over a newer change', () => {
  const { at, given } = oldFiles({ 'Projects/Tour/AGENTS.md': '---\nid: tour\nemoji: 🌊\nmine: 1.10\n---\n\nBe calm.\n' })
  const projects = { device: device(given), rootDir: given.rootDir }
  moveProjectFrontMatterToStore(projects)
  const file = at('Projects/Tour/AGENTS.md')
  // `id` and `emoji` move to the record, while the unknown `mine` stays exactly as typed. Parsing
  // and rewriting it as a number would turn 1.10 into 1.1.
  expect(readFileSync(file, 'utf8')).toBe('---\nmine: 1.10\n---\n\nBe calm.\n')
  const emoji = () => readProjectsNow(given.rootDir, projects.device)[0]?.emoji
  expect(emoji()).toBe('🌊')
  const { given: other, at: inOther } = oldFiles({ 'Projects/Tour/AGENTS.md': '---\nid: tour\nemoji: 🌱\n---\n' })
  // The times are in seconds, so the file now looks decades old. Its front matter is still taken,
  // as this workspace was created without a record for the project.
  utimesSync(inOther('Projects/Tour/AGENTS.md'), 1, 1)
  expect(moveProjectFrontMatterToStore({ device: device(other), rootDir: other.rootDir }).done).toEqual([
    "took Tour's front matter into its record, and removed its empty AGENTS.md",
  ])
})
