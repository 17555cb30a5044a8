/*
 * Tests the settings store on real files in temporary folders. `openStore` can put text into the
 * file first, collects the problems that the store reports, and returns `open`, which creates
 * another store with the same options. Such a store shares no memory with the first, so it stands
 * for a restart or for another process, and whatever it returns was read from the disk.
 */
import { mkdtempSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { createSettingsStore, type SettingsStoreOptions } from './settings-store.ts'

const schema = z.object({
  theme: z.enum(['system', 'dark']).default('system'),
  places: z.array(z.string()).default([]),
  zoom: z.number().optional(),
})
type Settings = z.infer<typeof schema>

function openStore(text?: string, options: Partial<SettingsStoreOptions<Settings>> = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'settings-'))
  if (text !== undefined) writeFileSync(path.join(folder, 'preferences.json'), text)
  const problems: unknown[] = []
  // `options` comes last, so a test can replace any of these settings. Creating a store reads
  // nothing yet, so `problems` stays empty until the first access.
  const open = () => createSettingsStore({ folder, name: 'preferences', schema, onUnreadable: (error) => problems.push(error), ...options })
  return { folder, problems, open, store: open() }
}

test('settings start with their defaults and are there after a restart', () => {
  const { store, open, problems } = openStore()
  expect(store.all()).toEqual({ theme: 'system', places: [] })
  store.set('theme', 'dark')
  store.change({ zoom: 2, places: ['/a'] })
  expect(open().all()).toEqual({ theme: 'dark', places: ['/a'], zoom: 2 })
  store.delete('theme')
  // `zoom` has no default, so deleting it removes the field, whereas `theme` goes back to
  // `system`.
  store.delete('zoom')
  expect(open().all()).toEqual({ theme: 'system', places: ['/a'] })
  expect(problems).toEqual([])
})

test('listeners get each real change with the previous value, and one that throws does not affect the others', () => {
  const { store } = openStore()
  const heard: unknown[] = []
  store.onChange(() => {
    throw new Error('broken listener')
  })
  const stop = store.onChange((now, before) => heard.push([before.places, now.places]))
  store.set('places', ['/a'])
  // An equal value is neither written nor announced, even though this is a new array. That leaves
  // one entry in `heard`, because the last `set` comes after `stop()`.
  store.set('places', ['/a'])
  stop()
  store.set('places', [])
  expect(heard).toEqual([[[], ['/a']]])
  expect(() => store.get('places').push('/b')).toThrow(TypeError)
})

test('a broken field only affects itself, unknown fields stay, and the file is copied before it is overwritten', () => {
  // `neon` fails the schema as a whole field, not as an entry of a list, so `theme` falls back to
  // its default. The schema doesn't know `fromNewerBuild`, which is carried along separately and
  // written back.
  const text = JSON.stringify({ theme: 'neon', places: ['/a'], fromNewerBuild: { kept: true } })
  const { store, folder, problems } = openStore(text)
  expect(store.all()).toEqual({ theme: 'system', places: ['/a'] })
  expect(problems).toHaveLength(1)
  // Reading alone makes no copy. Only the first write does.
  expect(readdirSync(folder)).toEqual(['preferences.json'])
  store.set('zoom', 1)
  // After the first write the store no longer remembers a problem, so this one adds no second
  // copy.
  store.set('zoom', 2)
  const aside = readdirSync(folder).filter((name) => name.startsWith('preferences.json.unreadable-'))
  expect(aside).toHaveLength(1)
  expect(readFileSync(path.join(folder, aside[0]), 'utf8')).toBe(text)
  expect(JSON.parse(readFileSync(store.file, 'utf8'))).toEqual({ fromNewerBuild: { kept: true }, theme: 'system', places: ['/a'], zoom: 2 })
})

test.each(['{"theme": "dark", "key": "sk-secret', '[]', 'null', ''])('an invalid settings file (%j) is read as the defaults', (text) => {
  const { store, problems } = openStore(text)
  expect(store.all()).toEqual({ theme: 'system', places: [] })
  // The parser's own message could quote the broken text, so the reported error must not contain
  // it.
  expect(String(problems)).not.toContain('sk-secret')
})

test('if another process of the app changes the same file, no change is lost', () => {
  const { store, open } = openStore()
  const other = open()
  store.set('theme', 'dark')
  // Before it adds `zoom`, `other` reads the file and so includes the dark theme. The first store
  // then notices that the file has changed and reads it again.
  other.set('zoom', 3)
  expect(store.all()).toEqual({ theme: 'dark', places: [], zoom: 3 })
})

test('a store with secrets keeps them encrypted, and only the person can read the file', () => {
  // Flipping the lowest bit twice restores the letter, so one function serves both ways: `s` (115)
  // becomes `r` (114) and back.
  const turn = (text: string) => Array.from(text, (letter) => String.fromCharCode(letter.charCodeAt(0) ^ 1)).join('')
  const { store, open } = openStore(undefined, { encrypt: turn, decrypt: turn, extension: 'enc' })
  store.set('places', ['secret'])
  expect(readFileSync(store.file, 'utf8')).not.toContain('secret')
  expect(open().get('places')).toEqual(['secret'])
  // `0o077` selects the permissions of the group and of others. On Windows the mask becomes 0, so
  // the check has no effect there.
  expect(statSync(store.file).mode & 0o077 & (process.platform === 'win32' ? 0 : -1)).toBe(0)
})

test('a change that cannot be saved throws, and changes nothing', () => {
  const { folder } = openStore('no folder')
  // The store's folder is an ordinary file here, so nothing can be written below it. The value in
  // memory is replaced only after a successful write, so `theme` stays as it was.
  const store = createSettingsStore({ folder: path.join(folder, 'preferences.json'), name: 'below', schema, onUnreadable() {} })
  expect(() => store.set('theme', 'dark')).toThrow('preferences.json')
  expect(store.get('theme')).toBe('system')
  expect(readdirSync(folder)).toEqual(['preferences.json'])
})

test('a change that must not be lost counts while the file cannot be written, and is written as soon as it can', async () => {
  let isFull = true
  // Throwing here stops a write before it touches the file, as if the disk were full.
  const encrypt = (text: string) => {
    if (isFull) throw new Error('ENOSPC: no space left on device')
    return text
  }
  const { folder, open, store } = openStore('{"theme":"dark"}', { encrypt })
  const heard: unknown[] = []
  store.onChange(({ places }) => heard.push(places))
  store.hold((now) => ({ ...now, places: [...now.places, '/a'] }))
  expect(store.get('places')).toEqual(['/a'])
  // Another process of the app changes something else.
  writeFileSync(path.join(folder, 'preferences.json'), '{"theme":"system","places":["/other"]}')
  // The changed file is read again and the held change is applied on top of it, so `/a` follows
  // `/other`.
  expect(store.all()).toEqual({ theme: 'system', places: ['/other', '/a'] })
  isFull = false
  // A fresh store doesn't know the held change, so this passes only once the first store has
  // written it.
  await expect.poll(() => open().all()).toEqual({ theme: 'system', places: ['/other', '/a'] })
  // Listeners heard of the change when it was held. The later write changes no value, so it isn't
  // announced again.
  expect(heard).toEqual([['/a']])
})
