import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import type { ChatShell, ShellOptions } from '../../worker/shell-options.ts'
import { takeWantedHooks } from './wanted-hooks.ts'
import { guardRepositories, guardRepositoriesNow as watchRepositories, tellWithNextCommand } from './repository-guard.ts'

export { watchRepositories }

/** Looks after each command of a shell. While a command goes on in the background, the person may make repositories, too. */
export function settingStartersAside(shell: ChatShell, { chatId, layout }: ShellOptions, isInBackground: () => boolean): ChatShell {
  return {
    async exec(command, options) {
      const { changes } = currentCall()
      const setAsideNew = await guardRepositories(chatId, layout, changes?.isReported ? changes.journal : undefined)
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
    },
  }
}

const wordsOf = (command: string) => new Set(command.split(/[\s"'`/\\;|&()<>=]+/))
