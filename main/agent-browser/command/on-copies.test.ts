import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test } from 'vitest'
import { guests, type GuestRecord } from '../../guests/registry.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { changesIn } from '../../shell/changes/journal.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../../shell/file-system/shell-fs.ts'
import { closeSocketDir } from '../program/daemons.ts'
import { agentBrowserSocketDir } from '../program/places.ts'
import { resolveAgentBrowserPathArgs } from './file-operands.ts'
import { onCopies } from './on-copies.ts'

test('the program’s files end up in the agent’s folders, according to the rules, even if they are late', async () => {
  const disk = createChatDisk()
  const layout = await disk.layout()
  const { fs } = await shellFs(layout)
  const sessionId = StoreId.newSessionId()
  onTestFinished(() => closeSocketDir(agentBrowserSocketDir()))
  /** Runs a command with a program that does `work` with its arguments. */
  const run = async (words: string[], work: (words: readonly string[]) => string) => {
    const resolved = resolveAgentBrowserPathArgs(words, { cwd: layout.chat.shellRoot, fs }, layout)
    if (!('args' in resolved)) throw new Error(resolved.error)
    const program = onCopies(async (args) => ({ exitCode: 0, stderr: '', stdout: work(args) }), {
      files: resolved.files ?? [],
      fs,
      layout,
      sessionId,
    })
    return withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, () => program(resolved.args))
  }
  const at = (name: string) => path.join(disk.work, name)

  let film = ''
  expect(await run(['record', 'start', 'films/a.webm'], ([, , file]) => (film = file))).toMatchObject({ stdout: at('films/a.webm') })
  expect(film).not.toContain(disk.work)
  await run(['get', 'url'], () => '')
  expect(existsSync(at('films'))).toBe(false)
  const stopped = await run(['record', 'stop'], () => {
    writeFileSync(film, 'FILM')
    writeFileSync(film.replace('a.webm', 'a-sheet.png'), 'SHEET')
    return `${film}, ${film.replace('a.webm', 'a-sheet.png')}`
  })
  expect(stopped).toMatchObject({ exitCode: 0, stdout: `${at('films/a.webm')}, ${at('films/a-sheet.png')}` })
  expect([readFileSync(at('films/a.webm'), 'utf8'), readFileSync(at('films/a-sheet.png'), 'utf8')]).toEqual(['FILM', 'SHEET'])

  const saved = (text: string) => (args: readonly string[]) => {
    writeFileSync(path.join(args[1], 'shot.png'), text)
    return path.join(args[1], 'shot.png')
  }
  expect(await run(['--screenshot-dir', 'shots', 'screenshot'], saved('SHOT'))).toMatchObject({ stdout: at('shots/shot.png') })
  expect(readFileSync(at('shots/shot.png'), 'utf8')).toBe('SHOT')
  // After the folder was checked, another program of the agent links it to the person's files.
  const theirs = disk.write(disk.at('Documents/shot.png'), 'THEIRS')
  const led = await run(['--screenshot-dir', 'shots', 'screenshot'], (args) => {
    rmSync(at('shots'), { recursive: true })
    symlinkSync(path.dirname(theirs), at('shots'))
    return saved('SHOT')(args)
  })
  expect([led.exitCode, readFileSync(theirs, 'utf8')]).toEqual([1, 'THEIRS'])

  // The download never came, so the tab saves the next one where it would have before.
  const entry = { authorizedDownloadPath: null as string | null }
  onTestFinished(guests.add({ contents: { targetId: 'page' }, entry } as unknown as GuestRecord))
  await run(['download', '#a', 'a.txt'], ([, , file]) => (entry.authorizedDownloadPath = path.dirname(file)))
  expect(entry.authorizedDownloadPath).toBeNull()

  // What a download or a recording replaces is kept first.
  for (const name of ['b.txt', 'b.webm']) writeFileSync(at(name), `OLD ${name}`)
  const saveAt = (file: string) => {
    writeFileSync(file, 'NEW')
    return file
  }
  await run(['download', '#b', 'b.txt'], ([, , file]) => saveAt(file))
  await run(['record', 'start', 'b.webm'], ([, , file]) => (film = file))
  await run(['record', 'stop'], () => saveAt(film))
  expect(['b.txt', 'b.webm'].map((name) => readFileSync(at(name), 'utf8'))).toEqual(['NEW', 'NEW'])
  const kept = (await changesIn('ses_1-a')).changes.flatMap((change) =>
    'original' in change && change.original.copy ? readFileSync(change.original.copy, 'utf8') : [],
  )
  expect(kept).toEqual(expect.arrayContaining(['OLD b.txt', 'OLD b.webm']))
})
