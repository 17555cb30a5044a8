import { expect, test } from 'vitest'
import { PermissionSettingsShape } from './permissions.ts'

const addedAt = '2026-05-04T09:30:00.000Z'
const read = (stored: unknown) => PermissionSettingsShape.parse(stored)
const again = (stored: unknown) => read(JSON.parse(JSON.stringify(read(stored))))

test('a missing file and a missing field mean that nothing was set', () => {
  expect(read({})).toStrictEqual({
    apps: [],
    folders: [],
    places: {},
    chats: {},
    projects: {},
    dangerouslyAllowEveryFolder: false,
  })
})

test('settings are read back as they were written', () => {
  const at = new Date(addedAt)
  const settings = {
    apps: [{ name: 'Keynote', bundleId: 'com.apple.Keynote', addedAt: at, level: 'allow' }],
    folders: [{ path: 'C:\\Users\\sam', addedAt: at, level: 'never' }],
    places: { documents: 'allow' },
    chats: {
      'a-chat': {
        grants: [{ path: '/a/b.md', grantedAt: at, kind: 'file', source: 'card' }],
        appGrants: [{ app: 'Keynote', grantedAt: at }],
        denials: [{ kind: 'folder', target: '/a', deniedAt: at }],
      },
    },
    projects: { p1: { folders: [{ path: '/a', addedAt: at }] } },
    dangerouslyAllowEveryFolder: true,
  }
  expect(again(settings)).toStrictEqual(settings)
})

test('a damaged rule opens nothing: the others still apply, and its own folder stays closed', () => {
  const secret = { path: '/home/sam/secret', addedAt, level: 'never' }
  const { folders, unreadable } = again({ folders: [{ path: '/home/sam/taxes', level: 'sealed' }, { level: 'never' }, 7, secret] })
  expect(folders.map(({ level, path }) => [path, level])).toEqual([
    ['/home/sam/taxes', 'never'],
    ['/home/sam/secret', 'never'],
  ])
  expect(unreadable).toEqual({ apps: [], folders: [{ level: 'never' }, 7] })
  expect(PermissionSettingsShape.safeParse({ folders: { 0: secret } }).success).toBe(false)
})

test('an unreadable chat, project or place only affects itself', () => {
  const entry = { grants: [], appGrants: [], denials: [{ kind: 'app', target: 'Mail', deniedAt: addedAt }] }
  const settings = read({
    places: { output: 'never', desktop: 'sealed', photos: 'allow', attic: 'allow' },
    chats: { good: entry, bad: { grants: 'all' } },
    projects: { bad: null },
    apps: 'none',
  })
  expect(settings.places).toEqual({ desktop: 'never', photos: 'allow' })
  expect(settings.chats.good?.denials).toHaveLength(1)
  expect(settings.chats.bad).toEqual({ grants: [], appGrants: [], denials: [] })
  expect(settings.projects.bad).toEqual({ folders: [] })
})
