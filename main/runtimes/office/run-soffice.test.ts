/*
 * Runs `runSoffice` with a shell script in the place of LibreOffice, which hangs on documents with
 * "hangs" in their name. Limits of half a second replace the usual minutes, so the test can watch
 * runs being ended, places passing to waiting runs and profiles being cleaned up.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { expect, test, vi } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { createRunPlaces } from './run-places.ts'
import { runSoffice } from './run-soffice.ts'

/** Hangs on some documents, with a child process. */
const PROGRAM = `#!/bin/sh
for file in "$@"; do :; done
case "$file" in *hangs*) sleep 600 & echo $! > "$file"; wait ;; esac
echo "convert $file"
`

test('a document on which LibreOffice hangs keeps its place only until somebody needs it, or for a limited time', async () => {
  const disk = createChatDisk()
  const soffice = disk.at('soffice')
  writeFileSync(soffice, PROGRAM)
  chmodSync(soffice, 0o755)
  const tempRoot = disk.at('temporary')
  mkdirSync(tempRoot)
  const office = { soffice, profileTemplate: disk.at('profile'), source: 'own' as const, version: '25.8' }
  const shown: string[] = []
  const run = (name: string, places: ReturnType<typeof createRunPlaces>) =>
    withinCall({ outputSink: (text) => void shown.push(text) }, () =>
      runSoffice(office, ['--convert-to', 'pdf', disk.at(name)], { cwd: disk.work, env: process.env, tempRoot }, places),
    )
  // The script overwrites the document with the process number of its child.
  const childOf = (name: string) => Number(readFileSync(disk.at(name), 'utf8'))
  const ended = (name: string, after: string) => ({
    exitCode: expect.toSatisfy((code) => code !== 0),
    stderr: `LibreOffice did not finish with ${name} and was ended after ${after}. It may be unable to open it.\n`,
  })

  // `minutes` rounds 500 ms down, hence the "0 minutes" in the expected messages.
  const places = createRunPlaces({ most: 2, wantedMs: 500 })
  const [older, newer] = [run('hangs-1.docx', places), run('hangs-2.docx', places)]
  // Reading throws until the file exists, and an empty file gives 0. Both make `waitFor` try
  // again.
  await vi.waitFor(() => expect([childOf('hangs-1.docx'), childOf('hangs-2.docx')]).not.toContain(0))
  expect((await run('a.docx', places)).stdout.toString()).toBe(`convert ${disk.at('a.docx')}\n`)
  expect(shown).toContain('Waiting for LibreOffice, which is busy with 2 other documents…\n')
  expect(await older).toMatchObject(ended('hangs-1.docx', '0 minutes, because other documents were waiting'))
  // One run was waiting, so only the oldest hanging run was ended, together with its child.
  expect([childOf('hangs-1.docx'), childOf('hangs-2.docx')].map(isProcessAlive)).toEqual([false, true])
  // The first of these takes the free place. The second has to wait, which ends the other hanging
  // run.
  const next = [run('b.docx', places), run('c.docx', places)]
  expect(await Promise.all(next)).toMatchObject([{ exitCode: 0 }, { exitCode: 0 }])
  expect(await newer).toMatchObject({ stderr: expect.stringContaining('hangs-2.docx') })

  // Nobody waits here, so the limit for any run applies and the reason mentions no other
  // documents.
  expect(await run('hangs-3.docx', createRunPlaces({ anyMs: 500 }))).toMatchObject(ended('hangs-3.docx', '0 minutes'))
  expect(isProcessAlive(childOf('hangs-3.docx'))).toBe(false)
  // Each run's profile is gone, even after a run that was ended.
  expect(readdirSync(tempRoot)).toEqual([])
}, 30_000)
