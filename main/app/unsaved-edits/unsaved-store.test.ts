/*
 * Tests the store of unsaved edits on real temporary folders. Opening a second store on the same
 * folder stands for a restart, since it knows only what the first one has written. The cases cover
 * replaced and moved edits, the separate file for the base text, failed writes and unreadable
 * entries.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createUnsavedStore } from './unsaved-store.ts'

/**
 * Neither id begins with the other, which matters because the store finds the base files of an id
 * by how their names begin.
 */
const [ONE, OTHER] = ['6f0b1f0e-3c57-4c39-9d3c-0a3b8a1f7c11', 'b6b6a1f4-52c5-4d3b-8f5e-6a0c4d9d2e22']

function openFolder() {
  const around = mkdtempSync(path.join(tmpdir(), 'unsaved-'))
  onTestFinished(() => rmSync(around, { recursive: true }))
  // Not created here, so each store starts without its folder, and a test can put a file in its
  // place.
  const folder = path.join(around, 'edits')
  return { folder, open: () => createUnsavedStore({ folder, retryAfterMs: 10 }) }
}

test('edits are there after a restart, follow their file, and go when it has them', () => {
  const { open } = openFolder()
  const store = open()
  store.keep({ id: ONE, hostPath: '/home/ada/tour.md', base: 'here:', baseVersion: '1', edits: ['a'] })
  // Gives no base, but the version is the same, so the store carries "here:" over from the first
  // call.
  store.keep({ id: ONE, hostPath: '/home/ada/tour.md', baseVersion: '1', edits: ['ab'] })
  // The path moves without its "table:" prefix, which idsOf needs and files leaves out.
  store.keep({ id: OTHER, hostPath: 'table:/home/ada/prices.csv', baseVersion: '1', edits: {} })
  store.moved((place) => place.replace('/ada/', '/eva/'))
  const next = open()
  expect(next.files()).toEqual(['/home/eva/tour.md', '/home/eva/prices.csv'])
  expect(next.idsOf('table:/home/eva/prices.csv')).toEqual([OTHER])
  expect(next.get(ONE)).toEqual({ id: ONE, hostPath: '/home/eva/tour.md', base: 'here:', baseVersion: '1', edits: ['ab'] })
  next.forget(ONE)
  next.forget(OTHER)
  expect(open().files()).toEqual([])
})

test('the text to which edits were made is written once, and again only for another version of the file', () => {
  const { folder, open } = openFolder()
  const edits = { id: ONE, hostPath: '/home/ada/tour.md', base: 'here:', baseVersion: '1', edits: ['a'] }
  const store = open()
  store.keep(edits)
  const bases = () => readdirSync(folder).filter((name) => name.endsWith('.base'))
  const [first] = bases()
  const { ino } = statSync(path.join(folder, first))
  store.keep({ ...edits, edits: ['ab'] })
  // A file put in its place would normally have another inode number.
  expect(statSync(path.join(folder, first)).ino).toBe(ino)
  store.keep({ ...edits, base: 'there:', baseVersion: '2' })
  expect(bases()).not.toContain(first)
  // An earlier build kept both in one file.
  writeFileSync(path.join(folder, `${OTHER}.json`), JSON.stringify({ ...edits, id: OTHER }))
  const next = open()
  // Moving writes the edits again, which gives the base of the second id its own file. The first
  // id already has one.
  next.moved((place) => place.replace('/ada/', '/eva/'))
  expect([ONE, OTHER].map((id) => open().get(id)?.base)).toEqual(['there:', 'here:'])
  next.forget(ONE)
  next.forget(OTHER)
  expect(readdirSync(folder)).toEqual([])
})

test('edits that can’t be written are kept in memory, and written as soon as that works', async () => {
  const { folder, open } = openFolder()
  const store = open()
  // Nothing can be written into a folder that is a file.
  writeFileSync(folder, '')
  store.keep({ id: ONE, hostPath: '/home/ada/tour.md', baseVersion: '1', edits: ['a'] })
  expect(store.get(ONE)?.edits).toEqual(['a'])
  expect(store.hasUnwritten()).toBe(true)
  rmSync(folder)
  // Waits for the retry, which comes after about 10 ms and succeeds now that the file is out of
  // the way.
  await expect.poll(store.hasUnwritten).toBe(false)
  expect(open().get(ONE)?.edits).toEqual(['a'])
})

test('edits that can’t be read don’t hide the others', () => {
  const { folder, open } = openFolder()
  open().keep({ id: ONE, hostPath: '/home/ada/tour.md', baseVersion: '1', edits: ['a'] })
  // Reading a folder as a file fails like reading a damaged disk.
  mkdirSync(path.join(folder, `${OTHER}.json`))
  // The entry that fails to read is left out, and the store still opens.
  expect(open().files()).toEqual(['/home/ada/tour.md'])
})
