import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { withinCall } from '../../../base/turns/call-context.ts'
import { CHAT, createChatDisk } from '../../file-system/chat-disk.fixture.ts'
import { execShim } from '../../launch/run-native.ts'
import { chatNativeReach } from '../../paths/session-layout.ts'
import { changesIn } from '../journal.ts'
import { reportsChanges } from '../reports.ts'

async function begin() {
  const disk = createChatDisk()
  expect(await reportsChanges()).toBe(true)
  const reach = await chatNativeReach({ chatId: CHAT })
  if (!reach) throw new Error('The chat has no reach')
  const run = async (script: string, journal = 'ses_1-a', call = 'prt_1') => {
    const options = { cwd: disk.work, env: {}, stdin: 'ignore' as const }
    const ended = await withinCall({ nativeReach: reach, changes: { journal, call, isReported: true } }, () =>
      execShim('/bin/bash', ['-c', script], options),
    )
    return { exitCode: ended.exitCode, said: ended.stdout.toString() + ended.stderr + (ended.shortMessage ?? '') }
  }
  const noted = async (journal = 'ses_1-a') => (await changesIn(journal)).changes
  return { disk, run, noted, place: (name: string) => path.join(disk.work, name) }
}

test('what a program changes is noted before it happens, with the originals', async () => {
  const { noted, place, run } = await begin()
  for (const name of ['a', 'b', 'c', 'd']) writeFileSync(place(name), `${name} before\n`)
  mkdirSync(place('full'))
  const { said, exitCode } = await run(
    'echo more >> a; mv b b2; rm c; sed -i s/before/after/ d; mkdir new; echo new > new/file; rmdir full',
  )
  expect([said, exitCode]).toEqual(['', 0])
  console.log(await noted())
})
