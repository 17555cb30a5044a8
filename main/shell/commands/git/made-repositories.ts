import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall, getTurnContext, withinCall } from '../../../base/turns/call-context.ts'
import { forgetChanges } from '../../changes/journal.ts'
import { reportsChanges } from '../../changes/reports.ts'
import type { Layout } from '../../contracts.ts'
import { notingUnheldInstructions } from '../../file-system/standing-instructions.ts'
import { sessionLayout } from '../../paths/session-layout.ts'
import type { ChatShell, ShellOptions } from '../../worker/shell-options.ts'
import { takeWantedHooks } from './wanted-hooks.ts'
import { guardRepositories, guardRepositoriesNow as watchRepositories, tellWithNextCommand } from './repository-guard.ts'

export { watchRepositories }

/** Looks after each command of a shell. While a command goes on in the background, the person may make repositories, too. */
export function settingStartersAside(shell: ChatShell, { chatId, layout }: ShellOptions, isInBackground: () => boolean): ChatShell {
  return {
    exec: (command, options) =>
      notingChanges(async (journal) => {
        const setAsideNew = await guardRepositories(chatId, layout, journal)
        const finish = async () => {
          // A command can take hours.
          await untilDiskAnswers(layout.chat.hostRoot)
          const words = wordsOf(command)
          const counts = (top: string) => isAtOrIn(layout.chat.hostRoot, top) || words.has(path.basename(top))
          return [...takeWantedHooks(layout.gitCopies), ...(await setAsideNew({ counts, isInBackground: isInBackground() }))]
        }
        try {
          const result = await shell.exec(command, options)
          return { ...result, stderr: [result.stderr, ...(await finish())].filter(Boolean).join('\n') }
        } catch (error) {
          tellWithNextCommand(chatId, await finish())
          throw error
        }
      }),
  }
}

/**
 * Runs work that starts programs which reach as much as an agent's, but outside its commands, such as an app's server. They are watched like
 * commands.
 */
export const watchingPrograms = <Answer>(layout: Layout, work: () => Promise<Answer>): Promise<Answer> =>
  notingChanges(async (journal) => {
    const chatId = getTurnContext()?.chatId
    const setAsideNew = await guardRepositories(chatId, layout, journal)
    try {
      return await notingUnheldInstructions(work)
    } finally {
      tellWithNextCommand(chatId, await setAsideNew({ counts: () => false, isInBackground: false }))
    }
  })

/**
 * Has what programs change noted for the reply to which the work belongs. If there is none, it is forgotten once it has been judged. `work` gets
 * the journal if the system reports what programs change.
 */
async function notingChanges<Answer>(work: (journal: string | undefined) => Promise<Answer>): Promise<Answer> {
  const { changes: ofReply } = currentCall()
  const { call, journal } = ofReply ?? { journal: `${randomUUID()}-${Date.now().toString(36)}`, call: 'app' }
  const isReported = ofReply?.isReported ?? (await reportsChanges())
  try {
    return await withinCall({ changes: { journal, call, isReported } }, () => work(isReported ? journal : undefined))
  } finally {
    if (!ofReply) await forgetChanges(journal)
  }
}

/** The same for a chat's own programs, which its commands watch already if one of them does the work. */
export const watchingProgramsOf = async <Answer>(chatId: ChatId, work: () => Promise<Answer>): Promise<Answer> =>
  currentCall().changes ? work() : watchingPrograms(await sessionLayout({ chatId }), work)

const wordsOf = (command: string) => new Set(command.split(/[\s"'`/\\;|&()<>=]+/))
