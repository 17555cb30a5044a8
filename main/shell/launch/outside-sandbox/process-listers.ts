import { realpathSync } from 'node:fs'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { pathModuleFor } from '../../../permissions/places/host-paths.ts'
import { defineCommand, type ShellCommand, type ShellCommandResult } from '../../contracts.ts'
import { resolveCommandContext } from '../command-context.ts'
import { commandResult } from '../command-result.ts'
import { createPathProgramCommand } from '../path-programs/program-command.ts'
import { currentRoute } from '../program-route.ts'
import { runNative } from '../run-native.ts'
import { classifyLog } from './call-rules/log.ts'
import { classifyProcessList } from './call-rules/process-lists.ts'
import { readLinuxPs } from './call-rules/ps.ts'
import { SYSTEM_ROOT, systemOwned } from './call-rules/system-owned.ts'
import { unsandboxedEnv } from './core-utilities.ts'

type Reporter = 'log' | 'ps' | 'tasklist' | 'top'

/** Where the system keeps these programs. One with the same name elsewhere on the PATH is another program. */
const PLACES: Partial<Record<NodeJS.Platform, Partial<Record<Reporter, string>>>> = {
  darwin: { log: '/usr/bin/log', ps: '/bin/ps', top: '/usr/bin/top' },
  linux: { ps: '/usr/bin/ps', top: '/usr/bin/top' },
  win32: SYSTEM_ROOT ? { tasklist: path.win32.join(SYSTEM_ROOT, 'System32', 'tasklist.exe') } : {},
}

/**
 * The system's programs that list running processes. In the sandbox they see little or don't start. So the shell runs them outside, if
 * their arguments ask for nothing else.
 */
export function processListers(chatId: ChatId): ShellCommand[] {
  const places = Object.entries(PLACES[process.platform] ?? {}) as [Reporter, string][]
  return places.flatMap(([name, place]) => (isItself(place) ? [processLister(chatId, name, place)] : []))
}

/** Whether the program is a separate one. Some systems have a single program for many names, which reads its arguments differently. */
function isItself(place: string): boolean {
  try {
    return path.basename(realpathSync(place)).toLowerCase() === path.basename(place).toLowerCase()
  } catch {
    // This computer doesn't have the program.
    return false
  }
}

function processLister(chatId: ChatId, name: Reporter, program: string): ShellCommand {
  const inside = createPathProgramCommand(chatId, name, program)
  return defineCommand(
    name,
    async (args, context) => {
      if (!currentCall().nativeReach) return inside.execute(args, context)
      const verdict = name === 'log' ? classifyLog(args) : classifyProcessList(name, args)
      if (!verdict.allowed) return withNote(await inside.execute(args, context), verdict.reason)
      const { env } = await resolveCommandContext(chatId, context)
      const options = {
        cancelSignal: context.signal,
        // The agent's folder could contain files that the program would load.
        cwd: pathModuleFor(process.platform).dirname(program),
        env: { ...unsandboxedEnv(env), ...NO_SETTINGS },
        stdin: 'ignore' as const,
        mayRunOutside: () => systemOwned(program),
      }
      const told = name === 'ps' && process.platform === 'linux' ? readLinuxPs(args).told : args
      return runNative(context, program, told, options, (finished) => commandResult(finished, name))
    },
    { acceptsPipeHandoff: true, program: 'system' },
  )
}

/** `top` reads settings from the home folder, where the agent may write. They could make it show more. */
const NO_SETTINGS =
  process.platform === 'win32' ? {} : { HOME: '/var/empty', ...(process.platform === 'darwin' && { COMMAND_MODE: 'unix2003' }) }

function withNote(result: ShellCommandResult, note: string): ShellCommandResult {
  if (currentRoute().stderr === 'dropped') return result
  const { pipeHandoff } = result
  if (pipeHandoff) return { ...result, pipeHandoff: { ...pipeHandoff, settle: async () => withNote(await pipeHandoff.settle(), note) } }
  return { ...result, stderr: `${result.stderr}${note}\n` }
}
