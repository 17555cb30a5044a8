import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { currentCall, withinCall } from '../../../base/turns/call-context.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import type { Layout, ShellCommand } from '../../contracts.ts'
import { hostPathIn } from '../../paths/layout.ts'
import { isMadeBy } from '../../paths/repositories-made.ts'

const RECURSIVE = /^(?:-[a-zA-Z]*[rR]|--recursive$)/

/** Lets the computer's `rm` remove repositories that the chat has cloned or made. Other programs can't change what git obeys in them. */
export function removingOwnRepositories(rm: ShellCommand, layout: Layout): ShellCommand {
  return {
    ...rm,
    execute(args, context) {
      const { nativeReach } = currentCall()
      const named = args.filter((arg) => !arg.startsWith('-')).map((arg) => hostPathIn(layout, context.fs.resolvePath(context.cwd, arg)))
      const removed = nativeReach && args.some((arg) => RECURSIVE.test(arg)) ? named.flatMap(placeOf) : []
      const opened = layout.rules.rules.flatMap(({ keeps, path: place }) =>
        keeps === 'repository' && removed.some((each) => isAtOrIn(each, place)) && isMadeBy(layout, place, place) ? place : [],
      )
      if (!nativeReach || opened.length === 0) return rm.execute(args, context)
      const unlessLinked = [...(nativeReach.unlessLinked ?? []), ...opened]
      return withinCall({ nativeReach: { ...nativeReach, unlessLinked } }, () => rm.execute(args, context))
    },
  }
}

/** `rm` removes a link, not what it leads to. */
function placeOf(named: string): string[] {
  const folder = canonicalizeThroughMissing(path.dirname(named))
  return folder === null ? [] : [path.join(folder, path.basename(named))]
}
