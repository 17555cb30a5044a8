import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { currentCall, withinCall } from '../../../base/turns/call-context.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import type { Layout, ShellCommand } from '../../contracts.ts'
import { hostPathIn } from '../../paths/layout.ts'
import { isMadeBy } from '../../paths/repositories-made.ts'

const RECURSIVE = /^(?:-[a-zA-Z]*[rR]|--recursive$)/

/**
 * Lets the computer's `rm` remove repositories that the chat has cloned or made. Other programs can't change what git obeys in them, so `rm`, `mv`
 * and `find` would stop half-way. They don't begin with any that they can't finish.
 */
export function removingRepositories(command: ShellCommand, layout: Layout): ShellCommand {
  return {
    ...command,
    execute(args, context) {
      const { nativeReach } = currentCall()
      const taken = takenBy(command.name, args)
      if (!nativeReach || taken.length === 0) return command.execute(args, context)
      const held = taken.flatMap((arg) =>
        placeOf(hostPathIn(layout, context.fs.resolvePath(context.cwd, arg))).flatMap((around) =>
          repositoriesIn(layout).flatMap(({ isWatched, path: place }) =>
            isAtOrIn(around, place) ? { arg, around, isWatched, place } : [],
          ),
        ),
      )
      const opened = command.name === 'rm' ? held.filter(({ place }) => isMadeBy(layout, place, place)) : []
      const refused = held.find((each) => !opened.includes(each) && !each.isWatched && each.place !== each.around)
      if (refused) return Promise.resolve({ exitCode: 1, stdout: '', stderr: refusalOf(command.name, refused) })
      if (opened.length === 0) return command.execute(args, context)
      const unlessLinked = [...(nativeReach.unlessLinked ?? []), ...opened.map(({ place }) => place)]
      return withinCall({ nativeReach: { ...nativeReach, unlessLinked } }, () => command.execute(args, context))
    },
  }
}

function refusalOf(name: string, { arg, place }: { arg: string; place: string }): string {
  const does = name === 'mv' ? 'move' : 'remove'
  return `${name}: cannot ${does} '${arg}': ${path.dirname(place)} is a git repository that only the person can ${does}. Nothing was changed. Tell them if it should go.\n`
}

/** What a command would remove from its place with all that is inside. */
export function takenBy(name: string, args: readonly string[]): string[] {
  const named = args.filter((arg) => !arg.startsWith('-'))
  if (name === 'rm') return args.some((arg) => RECURSIVE.test(arg)) ? named : []
  if (name === 'find') {
    const [, places = ''] = DELETES_ALL.exec(args.join('\n')) ?? []
    return places.split('\n').filter(Boolean)
  }
  if (name !== 'mv') return []
  if (!args.some((arg) => TO_FOLDER.test(arg))) return named.slice(0, -1)
  return args.filter((arg, index) => !arg.startsWith('-') && !FOLDER_FOLLOWS.test(args[index - 1] ?? ''))
}
const TO_FOLDER = /^(?:-[a-zA-Z]*t|--target-directory)/
const FOLDER_FOLLOWS = /^(?:-[a-zA-Z]*t|--target-directory)$/
/** Only without a condition. Most conditions leave a repository as it is. */
const DELETES_ALL = /^((?:[^-\n][^\n]*\n)+)(?:-(?:depth|mindepth\n\d+)\n)*-delete$/

/** The `.git` folders and files that programs can't change. */
export const repositoriesIn = ({ rules }: Layout) =>
  rules.rules.filter(({ keeps, path: place }) => keeps === 'repository' && path.basename(place) === '.git')

/** `rm` removes a link, not what it leads to. */
function placeOf(named: string): string[] {
  const folder = canonicalizeThroughMissing(path.dirname(named))
  return folder === null ? [] : [path.join(folder, path.basename(named))]
}
