/*
 * Offers one procedure that lets a developer run a command in a chat's shell. It checks the
 * preference first, then hands `runBash` a function that opens the shell. Opening happens inside
 * `runBash`, so a failure to find the chat's folders becomes part of the command's answer too.
 */
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { workspacePreferences } from '../../base/preferences.ts'
import { procedure } from '../../base/procedures.ts'
import { filedProjectFolder } from '../../permissions/grants/project-folders.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { callShell } from '../bash-call/call-shell.ts'
import { MAX_COMMAND_LENGTH } from '../bash-call/shell-parser.ts'
import { lastLoadedSkillDir } from '../skills/last-loaded-skill.ts'
import { runBash } from './run-bash.ts'

const MOST_MS = 10 * 60_000
const log = logger.scope('debug-shell')

const RunBashInputSchema = z.object({
  chatId: ChatIdSchema,
  sessionId: StoreId.SessionSchema,
  command: z.string().min(1).max(MAX_COMMAND_LENGTH),
  timeoutMs: z.int().positive().max(MOST_MS),
})

export const debugShell = {
  /** Runs a command as the session's agent would, with the same access and the same rules. Only available in developer mode. */
  runBash: procedure.input(RunBashInputSchema).handler(async ({ errors, input, signal }) => {
    if (!workspacePreferences().get('developerMode')) {
      throw errors.UNAUTHORIZED({ message: 'Only developer mode has a shell for debugging.', cause: undefined })
    }
    const { chatId, command, sessionId, timeoutMs } = input
    const openShell = async () => {
      // None of the three lookups needs another's result, so they run at once.
      const [layout, projectDir, skillDir] = await Promise.all([
        sessionLayout({ chatId, sessionId }),
        filedProjectFolder(chatId),
        lastLoadedSkillDir({ chatId, sessionId }),
      ])
      // An id that the chat index can't resolve is taken for a task.
      const role = resolveChat(chatId) ? 'chat' : 'task'
      // The end is fixed once, and the shell asks for what is left of it. With 20000 ms allowed
      // and 5000 ms gone it is told 15000, and after the end 0, not a negative number.
      const endsAt = performance.now() + timeoutMs
      return callShell({ chatId, layout, role, sessionId, ...(projectDir && { projectDir }), ...(skillDir && { skillDir }) }, () =>
        Math.max(0, endsAt - performance.now()),
      )
    }
    return runBash({ command, openShell, timeoutMs, ...(signal && { signal }), warn: (message) => log.warn(message) })
  }),
}
