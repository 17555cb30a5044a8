/*
 * Gives tests a chat in which scripts run with their changes reported, and a way to read the
 * journal back as short lines. A script goes through run, which wraps it in a call context naming
 * the journal; noted then reads that journal, and inWords turns its changes into text that is easy
 * to compare.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { withinCall } from '../../../base/turns/call-context.ts'
import { CHAT, createChatDisk } from '../../file-system/chat-disk.fixture.ts'
import { execShim } from '../../launch/run-native.ts'
import { chatNativeReach } from '../../paths/session-layout.ts'
import { changesIn, type Change } from '../journal.ts'
import { reportsChanges } from '../reports.ts'

/** A chat whose programs have their changes noted. */
export async function createWatchedChat(settings?: Record<string, unknown>) {
  const disk = createChatDisk(settings)
  const isReported = await reportsChanges()
  // Without reports the journal would stay empty, and tests would fail with misleading
  // differences.
  if (!isReported) throw new Error('Programs’ changes are not reported here')
  // All work is noted under the call prt_1, so only the journal tells runs apart. The reach is
  // asked for anew each time and left out if there is none.
  const inCall = async <Answer>(work: () => Promise<Answer>, journal: string): Promise<Answer> => {
    const nativeReach = await chatNativeReach({ chatId: CHAT })
    return withinCall({ changes: { journal, call: 'prt_1', isReported }, ...(nativeReach && { nativeReach }) }, work)
  }
  return {
    disk,
    inCall,
    place: (name: string) => path.join(disk.work, name),
    /** Runs a script as a program of the chat. */
    run: async (script: string, journal = 'ses_1-a') => {
      const options = { cwd: disk.work, env: { PATH: '/usr/bin:/bin' }, stdin: 'ignore' as const }
      const { exitCode, shortMessage = '', stderr, stdout } = await inCall(() => execShim('/bin/bash', ['-c', script], options), journal)
      // Errors follow the whole of the normal output, whatever order the script wrote them in.
      return { exitCode, said: `${stdout.toString()}${stderr}${shortMessage}` }
    },
    // The default is the same as for run, so both can be used without naming a journal.
    noted: async (journal = 'ses_1-a') => (await changesIn(journal)).changes,
  }
}

/** Each change in a few words, with what its original holds. */
export function inWords(changes: readonly Change[], folder: string): string[] {
  const name = (place: string) => path.relative(folder, place)
  // A change of another kind gives an empty list, which flatMap drops, so the result can be
  // shorter than the journal.
  return changes.flatMap((change) => {
    if ('made' in change) return `made ${name(change.made)}`
    if ('changed' in change) return `changed ${name(change.changed)}: ${held(change.original)}`
    if ('removed' in change)
      return `removed ${name(change.removed)}: ${change.isFolder ? 'folder' : (change.link ?? held(change.original))}`
    if ('moved' in change) return `moved ${name(change.moved)} to ${name(change.to)}`
    if ('permissions' in change) return `permissions ${name(change.permissions)}: ${(change.mode & 0o777).toString(8)}`
    if ('refused' in change) return `refused ${name(change.refused)}`
    return 'missed' in change ? `missed ${change.missed}` : []
  })
}

/**
 * Reads the copy when asked, so it must still exist then. Without a copy, the reason for its loss
 * takes the place of the content.
 */
const held = ({ copy, lost }: { copy?: string | undefined; lost?: string | undefined }) =>
  copy === undefined ? String(lost) : readFileSync(copy, 'utf8').trim()
