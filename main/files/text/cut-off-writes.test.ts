/*
 * Kills a real process in the middle of a write, then runs the cleanup of the next start in the
 * test's own process. The two share only what is on the disk: the document and the folder with the
 * notes and kept texts. The cleanup skips notes of running processes, so the child must have ended
 * before it begins.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { temporaryFolder } from '../actions/file-actions.fixture.ts'
import { createDisk } from '../disk/disk.ts'
import { finishCutOffWrites } from './cut-off-writes.ts'

const disk = createDisk()
afterAll(disk.end)
/**
 * The child's script is passed as text and has no place of its own, so its imports need absolute
 * addresses.
 */
const url = (file: string) => JSON.stringify(new URL(file, import.meta.url).href)

/**
 * A computer on which the app was killed during a save. `work` runs there, with a file that has room for three bytes and with a function
 * that ends the app.
 */
function killedWithin(work: string) {
  const base = temporaryFolder()
  const [userDataDir, folder] = ['data', 'documents'].map((name) => path.join(base, name))
  for (const made of [userDataDir, folder]) mkdirSync(made)
  const at = path.join(folder, 'song.txt')
  writeFileSync(at, 'an old text')
  const script = `
    import { open, writeFile } from 'node:fs/promises'
    import { setWorkspaceConfig } from ${url('../../base/workspace-config.ts')}
    import { whileNoted } from ${url('../../base/files/unfinished-writes.ts')}
    import { overwriteFile } from ${url('cut-off-writes.ts')}
    setWorkspaceConfig({ userDataDir: ${JSON.stringify(userDataDir)} })
    const at = ${JSON.stringify(at)}
    const end = () => process.kill(process.pid, 'SIGKILL')
    const opened = await open(at, 'r+')
    const file = { write: async (bytes) => { await opened.write(bytes, 0, 3, 0); end(); await new Promise(() => {}) } }
    ${work}`
  const { signal, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' })
  // A script that fails by itself, for example at an import, would end without this signal and
  // leave its error here.
  expect([signal, stderr]).toEqual(['SIGKILL', ''])
  const offered: string[] = []
  const offer = async (file: string, old: Uint8Array) => void offered.push(`${path.basename(file)}: ${Buffer.from(old).toString()}`)
  return {
    at,
    folder,
    offered,
    // With false, `offer` is left out altogether, as when there is nobody to give the old text to.
    finish: (mayOffer = true) => finishCutOffWrites({ disk, userDataDir, ...(mayOffer && { offer }) }),
    notes: () => readdirSync(path.join(userDataDir, 'unfinished-writes')),
  }
}
const OVER = `await overwriteFile({ file, next: Buffer.from('NEW'.repeat(9)), old: Buffer.from('an old text'), real: at })`

test('a partly overwritten file has its old text after the next start', async () => {
  const { at, finish, notes, offered } = killedWithin(OVER)
  // The first three bytes, "an ", became "NEW". The cleanup finds three bytes of the new text
  // followed by the old text from its fourth byte on, so it recognizes a cut-off write.
  expect(readFileSync(at, 'utf8')).toBe('NEWold text')
  await finish(false)
  expect([readFileSync(at, 'utf8'), notes(), offered]).toEqual(['an old text', [], []])
})

const readOrGone = (at: string) => (existsSync(at) ? readFileSync(at, 'utf8') : 'gone')

// The second text also starts with "NEW", but its rest isn't the rest of the old text, so it must
// not be mistaken for a cut-off write.
test.each(['gone', 'NEWly written by somebody'])(
  'if a file is %s by then, the old text is offered, and nothing is written',
  async (state) => {
    const { at, finish, notes, offered } = killedWithin(OVER)
    if (state === 'gone') rmSync(at)
    else writeFileSync(at, state)
    // Without an offer, the note and the texts have to stay for a later start.
    await finish(false)
    expect(offered).toEqual([])
    await finish()
    // The note went away with the first offer, so the person isn't asked twice.
    await finish()
    expect([offered, notes(), readOrGone(at)]).toEqual([['song.txt: an old text'], [], state])
  },
)

test('only recorded unfinished files are deleted', async () => {
  const { finish, folder, notes } = killedWithin(
    `await whileNoted(at + '.1.tmp', async () => { await writeFile(at + '.1.tmp', 'half'); end(); await new Promise(() => {}) })`,
  )
  // It looks like a temporary file too, but no note names it.
  writeFileSync(path.join(folder, '.song.txt.2.tmp'), 'the person’s own')
  await finish()
  expect([readdirSync(folder), notes()]).toEqual([['.song.txt.2.tmp', 'song.txt'], []])
})
