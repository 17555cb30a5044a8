import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatHolding } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { UnreadablePermissionsError } from '../../permissions/settings.ts'
import { stopRecord } from './background/background-processes.ts'
import { allRecords, allRuns, recordsOf } from './background/registry.ts'
import { stopRunningProcesses } from './background/session-processes.ts'
import { endProgramsOfSession } from './left/end-left-programs.ts'
import { readMarkedPrograms } from './left/marked-programs.ts'
import { runName } from './left/program-marks.ts'

/**
 * Makes a change to what agents may use. A program keeps the folders with which it started, so where the change closes one to a chat, what
 * that chat has running ends.
 */
export async function endingWhatLosesFolders<Answer>(change: () => Promise<Answer>): Promise<Answer> {
  const running = await Promise.all(
    Array.from(await runningSessions(), async (sessionId) => ({ sessionId, before: await rulesOf(sessionId) })),
  )
  try {
    return await change()
  } finally {
    // Even a change that failed may have closed something.
    await Promise.all(
      running.map(async ({ before, sessionId }) => {
        const after = await rulesOf(sessionId)
        if (!before || (after && !closesAny(before, after))) return
        await stopRunningProcesses({ by: 'user', sessionId })
        // A command that its call still waits for would start more programs.
        for (const [run, of] of allRuns()) if (of === sessionId) run.abort()
        await endProgramsOfSession(sessionId)
      }),
    )
  }
}

/**
 * Ends what chats have running that could change these places, which have just been protected from them. The command that asks for it goes
 * on, but its programs end too. Returns whether anything ended in this command's own session.
 */
export async function endWhatMayChange(places: readonly string[]): Promise<boolean> {
  const own = allRuns().find(([run]) => run.isCurrent())?.[1]
  const ended = await Promise.all(
    Array.from(await runningSessions(), async (sessionId) => {
      const rules = await rulesOf(sessionId)
      if (rules && !places.some((place) => reachOf(rules, place, 'write').level === 'allow')) return false
      const others = allRuns().filter(([run, of]) => of === sessionId && !run.isCurrent())
      const listed = recordsOf(sessionId).filter(({ handle, status }) => status === 'running' && !handle.isCurrent())
      // The agent whose command it is learns it from that. Others are woken, as for any end that nobody asked for.
      await Promise.all(listed.map((record) => stopRecord(record, sessionId === own ? { by: 'agent' } : {})))
      for (const [run] of others) run.abort()
      const programs = await endProgramsOfSession(sessionId)
      return sessionId === own && others.length + listed.length + programs.length > 0
    }),
  )
  return ended.includes(true)
}

async function runningSessions(): Promise<Set<SessionId>> {
  const programs = (await readMarkedPrograms()).flatMap(({ run, sessionId }) =>
    run === runName() ? (StoreId.SessionSchema.safeParse(sessionId).data ?? []) : [],
  )
  const background = allRecords().flatMap(({ sessionId, status }) => (status === 'running' ? [sessionId] : []))
  return new Set([...programs, ...background, ...allRuns().map(([, sessionId]) => sessionId)])
}

async function rulesOf(sessionId: SessionId): Promise<RuleSet | undefined> {
  const chatId = allRecords().find((record) => record.sessionId === sessionId)?.chatId ?? (await chatHolding(sessionId))
  if (!chatId) return undefined
  try {
    return chatRules({ chatId, folders: await folderReach(chatId) })
  } catch (error) {
    // Then everything is closed.
    if (error instanceof UnreadablePermissionsError) return undefined
    throw error
  }
}

const closesAny = (before: RuleSet, after: RuleSet): boolean =>
  [...before.rules, ...after.rules].some(({ path }) =>
    (['read', 'write'] as const).some(
      (operation) => reachOf(before, path, operation).level === 'allow' && reachOf(after, path, operation).level !== 'allow',
    ),
  )
