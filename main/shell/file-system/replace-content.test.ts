import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'

/** Replaces a text again and again on a disk with room for 40,000 bytes, and says what is there each time. */
const SCRIPT = `
  import { open, readFile, writeFile } from 'node:fs/promises'
  import { replaceContent } from ${JSON.stringify(path.join(import.meta.dirname, 'replace-content.ts'))}
  const file = process.argv.at(-1) + '/a.txt'
  await writeFile(file, 'old')
  for (const length of [10_000, 60_000, 5]) {
    const handle = await open(file, 'r+')
    const answer = await replaceContent(handle, (await handle.stat()).size, Buffer.alloc(length, String(length))).catch(({ code }) => code)
    await handle.close()
    const text = await readFile(file, 'utf8')
    console.log(answer ?? 'written', text.length, text.slice(0, 5))
  }`

test.runIf(process.platform === 'linux')('what a full disk has no room for leaves the file as it was', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'full-disk-'))
  const line = [
    '--dev-bind',
    '/',
    '/',
    '--size',
    '40960',
    '--tmpfs',
    folder,
    process.execPath,
    '--input-type=module-typescript',
    '-e',
    SCRIPT,
  ]
  const { stderr, stdout } = spawnSync('bwrap', [...line, folder], { encoding: 'utf8', timeout: 20_000 })
  expect([stdout, stderr]).toEqual(['written 10000 10000\nENOSPC 10000 10000\nwritten 5 55555\n', ''])
})
