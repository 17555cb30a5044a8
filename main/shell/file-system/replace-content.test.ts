/*
 * Runs two small scripts, each in a Node process of its own, inside a bwrap sandbox whose test
 * folder is a tiny disk in memory. What a script prints is compared as a whole, so file contents
 * and error codes are checked together.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'

/**
 * Quoted, since it is pasted into the scripts as the path of an import.
 */
const module = (name: string) => JSON.stringify(path.join(import.meta.dirname, name))

/** Repeatedly replaces a text on a disk with room for 40,000 bytes, and prints the content each time. */
const SCRIPT = `
  import { open, readFile, writeFile } from 'node:fs/promises'
  import { replaceContent } from ${module('replace-content.ts')}
  const file = process.argv.at(-1) + '/a.txt'
  await writeFile(file, 'old')
  for (const length of [10_000, 60_000, 5]) {
    const handle = await open(file, 'r+')
    const answer = await replaceContent(handle, (await handle.stat()).size, Buffer.alloc(length, String(length))).catch(({ code }) => code)
    await handle.close()
    const text = await readFile(file, 'utf8')
    console.log(answer ?? 'written', text.length, text.slice(0, 5))
  }`

/** Writes a new file for which there is no space. */
const NEW_FILE = `
  import { readdir } from 'node:fs/promises'
  import { RulesFs } from ${module('rules-fs.ts')}
  const folder = process.argv.at(-1)
  const mount = { hostRoot: folder, shellRoot: folder }
  const rules = { home: '/home', rules: [{ path: folder, level: 'allow', source: 'folder' }] }
  const layout = { chat: mount, folders: [], skills: [], temp: [], rules }
  const disk = new RulesFs({ layout, listings: { count: 0 }, onRefusal: console.log, readLimit: 1 })
  const answer = await disk.writeFile(folder + '/new.txt', 'x'.repeat(60_000)).catch(({ code }) => code)
  console.log(answer, await readdir(folder))`

// In the first script, 10,000 bytes replace `old`. Of the next 60,000, the 50,000 beyond the old
// size don't fit, so the file is cut back to 10,000. The last 5 need no new space, and the rest is
// cut off.
test.runIf(process.platform === 'linux').each([
  ['leaves a file as it was', SCRIPT, 'written 10000 10000\nENOSPC 10000 10000\nwritten 5 55555\n'],
  ['makes no new one', NEW_FILE, 'ENOSPC []\n'],
])('what a full disk has no room for %s', (_, script, told) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'full-disk-'))
  const disk = ['--dev-bind', '/', '/', '--size', '40960', '--tmpfs', folder]
  // The folder comes last because both scripts read it with `process.argv.at(-1)`.
  const line = [...disk, process.execPath, '--input-type=module-typescript', '-e', script, folder]
  const { stderr, stdout } = spawnSync('bwrap', line, { encoding: 'utf8', timeout: 20_000 })
  // Stderr is compared too, so a mere warning also fails the test.
  expect([stdout, stderr]).toEqual([told, ''])
})
