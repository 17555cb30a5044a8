/*
 * Runs a table of moves through permissionsAfter and compares the settings that come out.
 * settingsOf turns the short texts of a row into settings, changed applies the move, and written
 * turns the result into such texts again. Nothing is saved on the way, and the order of rules
 * isn't compared, as both sides are sorted. changed also holds the result against mayConcern,
 * which decides in the app whether a move is looked at in the first place.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { expect, test } from 'vitest'
import type { Move } from '../../base/files/moves.ts'
import { CHAT, createChatDisk, grant, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { rulesFor } from '../rules/folder-rules.ts'
import { permissionSettingsOf } from '../settings.ts'
import { mayConcern } from './named-places.ts'
import { permissionsAfter } from './permissions-after.ts'

/** `from → to`, with "copied", "trashed", "restored" or "by agent" if it is no move by the person. */
type Case = [what: string, move: string, before: string, after: string]

/** Permissions are written as "level place"; "chat", "project" and "denied" are what a chat or project was given, or a chat denied. */
const CASES: Case[] = [
  ['a closed folder is renamed', 'Diary → Book', 'never Diary', 'never Book'],
  ['a folder above it is renamed', 'Mine → Ours', 'never Mine/Diary', 'never Ours/Diary'],
  ['a closed folder is copied', 'Diary → Book copied', 'never Diary', 'never Diary, never Book'],
  ['a folder above it is copied', 'Mine → Ours copied', 'never Mine/Diary', 'never Mine/Diary, never Ours/Diary'],
  ['a closed folder goes into the trash', 'Diary → .trash/Diary trashed', 'never Diary', 'never Diary, never .trash/Diary passing'],
  ['it comes back', '.trash/Diary → Diary restored', 'never Diary, never .trash/Diary passing', 'never Diary'],
  ['it comes back to another place', '.trash/Diary → Old/Diary restored', 'never .trash/Diary passing', 'never Old/Diary'],
  ['it was opened while it was in the trash', '.trash/Diary → Diary restored', 'allow Diary, never .trash/Diary passing', 'allow Diary'],
  [
    'a file of a closed folder goes into the trash',
    'Diary/May → .trash/May trashed',
    'never Diary',
    'never Diary, never .trash/May passing',
  ],
  ['that file comes back', '.trash/May → Diary/May restored', 'never Diary, never .trash/May passing', 'never Diary'],
  ['the trash was emptied', 'Other → .trash/Other trashed', 'never .trash/May passing', ''],
  [
    'a closed folder is being copied',
    'Diary → .tesselwick-placing-1 copied',
    'never Diary',
    'never Diary, never .tesselwick-placing-1 passing',
  ],
  ['the copy gets its name', '.tesselwick-placing-1 → Book', 'never Diary, never .tesselwick-placing-1 passing', 'never Diary, never Book'],
  ['a file is taken out of a closed folder', 'Diary/May → May', 'never Diary', 'never Diary'],
  ['an agent moves a folder that asks', 'Tour → Trip by agent', 'ask Tour', 'ask Trip'],
  [
    'another computer moves a closed folder, whose files still arrive',
    'Diary → Book copied by agent',
    'never Diary',
    'never Diary, never Book',
  ],
  ['all of them have arrived', 'Diary → Book by agent', 'never Diary, never Book', 'never Book'],
  [
    'a folder of a closed place is copied with it',
    'Documents → Papers copied',
    'place documents never',
    'place documents never, never Papers',
  ],
  ['saved passwords are copied with what holds them', '.password-store → Old copied', '', 'never Old'],

  ['an allowed folder is renamed', 'Tour → Trip', 'allow Tour, chat Tour, project Tour', 'allow Trip, chat Trip, project Trip'],
  [
    'a folder above it is renamed',
    'Mine → Ours',
    'allow Mine/Tour, chat Mine/a.txt, project Mine',
    'allow Ours/Tour, chat Ours/a.txt, project Ours',
  ],
  ['an allowed folder is copied', 'Tour → Trip copied', 'allow Tour, chat Tour, project Tour', 'allow Tour, chat Tour, project Tour'],
  ['it goes into the trash', 'Tour → .trash/Tour trashed', 'allow Tour, chat Tour', 'allow Tour, chat Tour'],
  ['it comes back', '.trash/Tour → Tour restored', 'allow Tour, chat Tour', 'allow Tour, chat Tour'],
  ['an agent moves it', 'Tour → Trip by agent', 'allow Tour, chat Tour, project Tour', 'allow Tour, chat Tour, project Tour'],
  ['it is moved into a closed folder', 'Tour → Diary/Tour', 'never Diary, allow Tour, chat Tour/a, project Tour', 'never Diary'],
  [
    'it is moved into a folder that can only be read',
    'Tour → Old/Tour',
    'readOnly Old, allow Tour, ask Tour/a, never Tour/b',
    'readOnly Old, never Old/Tour/b',
  ],
  ['it is moved into a closed place', 'Tour → Documents/Tour', 'place documents never, chat Tour', 'place documents never'],
  ['it is moved out of a closed folder', 'Diary/Tour → Tour', 'never Diary, allow Diary/Tour', 'never Diary, allow Tour'],
  [
    'a closed folder with an open one in it',
    'Diary → Book',
    'never Diary, allow Diary/Tour, chat Diary/a',
    'never Book, allow Book/Tour, chat Book/a',
  ],
  [
    'a closed folder takes the name of one that was allowed',
    'Diary → Tour',
    'never Diary, allow Tour, allow Tour/a, chat Tour/b',
    'never Tour',
  ],
  ['“Not now” follows', 'Tour → Trip', 'denied Tour', 'denied Trip'],
  ['something else moves', 'Other → Else', 'never Diary, allow Tour, chat Tour', 'never Diary, allow Tour, chat Tour'],
]

test.each(CASES)('%s: %s', (_, moved, before, after) => {
  const disk = createChatDisk()
  // From "Diary → .trash/Diary trashed" this takes Diary and .trash/Diary: whatever follows the
  // first space is left for kind and by. A place in the table therefore can't have a space in its
  // name.
  const [from, to] = moved.split(' → ').map((place) => disk.at(place.split(' ')[0]))
  // Only the new place is made, also for a copy. In the row of the emptied trash .trash/Other
  // exists and .trash/May does not, which is why the passing rule for .trash/May goes.
  mkdirSync(to, { recursive: true })
  // The space in front keeps a place with such a word in its name from deciding the kind. "copied
  // by agent" gives both a kind and an agent, and a row with none of these words is a move by the
  // person.
  const kind = (['copied', 'trashed', 'restored'] as const).find((each) => moved.includes(` ${each}`)) ?? 'moved'
  const move: Move = { from, to, kind, by: moved.endsWith('by agent') ? 'agent' : 'person' }
  // An empty text splits into one empty entry, which filter removes, so a row can expect no
  // permissions at all.
  expect(written(changed(settingsOf(before, disk.at), move), disk.home)).toEqual(after.split(', ').filter(Boolean).toSorted())
})

/** Fails if the app would pass over a move that changes something. */
function changed(settings: PermissionSettings, move: Move): PermissionSettings {
  const next = permissionsAfter(settings, move)
  // When Diary/May goes into the trash, the settings name Diary but not the file, so mayConcern
  // only notices through its level never. Documents and .password-store have no folder rule either
  // and are found through the rules made here.
  const isPassedOver = !mayConcern({ settings, rules: rulesFor({ settings }) }, move)
  // mayConcern may say yes to a move that changes nothing, as when the allowed Tour is copied:
  // that only costs time. A wrong no would leave the new place without its rule.
  expect(isPassedOver && !isDeepStrictEqual(next, settings)).toBe(false)
  return next
}

test('permissions that name a folder through a link follow it too', () => {
  const disk = createChatDisk()
  mkdirSync(disk.at('Disk/Book'), { recursive: true })
  mkdirSync(disk.at('Disk/Trip'))
  symlinkSync(disk.at('Disk'), disk.at('Linked'))
  // Disk/Diary is never made, so Mine leads to nothing, as a link does once its folder has been
  // renamed.
  symlinkSync(disk.at('Disk/Diary'), disk.at('Mine'))
  const after = (before: string, from: string, to: string) =>
    written(changed(settingsOf(before, disk.at), { from: disk.at(from), to: disk.at(to), kind: 'moved', by: 'person' }), disk.home)
  // Linked still leads to Disk, so the rules keep their way through it and only Tour becomes Trip.
  expect(after('allow Linked/Tour, chat Linked/Tour/a', 'Disk/Tour', 'Disk/Trip')).toEqual(['allow Linked/Trip', 'chat Linked/Trip/a'])
  // Mine itself still points to the old name. A rule for it would no longer close the diary, so it
  // becomes one for the folder that was moved.
  expect(after('never Mine', 'Disk/Diary', 'Disk/Book')).toEqual(['never Disk/Book'])
})

/**
 * The third word means two things: in "place documents never" it is the level chosen for
 * documents, in "never .trash/May passing" it marks a rule as passing. An unknown first word is
 * ignored without an error, so a misspelt one makes a row test less than it says.
 */
function settingsOf(text: string, at: (name: string) => string): PermissionSettings {
  const entries = text
    .split(', ')
    .filter(Boolean)
    .map((entry) => entry.split(' '))
  const of = (kind: string) => entries.flatMap(([level, place]) => (level === kind ? [at(place)] : []))
  return permissionSettingsOf({
    places: Object.fromEntries(entries.flatMap(([level, place, chosen]) => (level === 'place' ? [[place, chosen]] : []))),
    folders: entries.flatMap(([level, place, isPassing]) =>
      ['allow', 'ask', 'readOnly', 'never'].includes(level) ? [{ ...rule(at(place), level), ...(isPassing && { isPassing: true }) }] : [],
    ),
    chats: {
      [CHAT]: {
        grants: of('chat').map((place) => grant(place)),
        appGrants: [],
        denials: of('denied').map((target) => ({ kind: 'folder', target, deniedAt: '2026-01-01T00:00:00.000Z' })),
      },
    },
    projects: { p1: { folders: of('project').map((place) => ({ path: place, addedAt: '2026-01-01T00:00:00.000Z' })) } },
  })
}

/**
 * The ids of chats and projects are dropped, and so are dates, sources and appGrants: a change in
 * those goes unnoticed. A rule that was written twice is shown twice, so duplicates do fail a row.
 */
function written({ chats, folders, places, projects }: PermissionSettings, home: string): string[] {
  const shown = (place: string) => path.relative(home, place)
  return [
    ...Object.entries(places).map(([id, level]) => `place ${id} ${level}`),
    ...folders.map(({ isPassing, level, path: place }) => `${level} ${shown(place)}${isPassing ? ' passing' : ''}`),
    ...Object.values(chats).flatMap(({ denials, grants }) => [
      ...grants.map((each) => `chat ${shown(each.path)}`),
      ...denials.map((each) => `denied ${shown(each.target)}`),
    ]),
    ...Object.values(projects).flatMap((each) => each.folders.map((folder) => `project ${shown(folder.path)}`)),
  ].toSorted()
}
