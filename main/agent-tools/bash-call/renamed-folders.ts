import path from 'node:path'
import { pathNow } from '../../base/files/moves.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import type { Watch } from './touches/file-touches.ts'
import { pathsNamedIn, placesOf } from './touches/named-paths.ts'

type Renamed = { command: string; note?: string }

/** Needs no quotes in a command, whatever is around it. */
const IS_PLAIN = /^[\w./~+@-]+$/

/**
 * Replaces the names of folders that the person has renamed since the turn began, unless something else has taken the old name. `note` names them
 * for the agent. Returns nothing but a reason if the command can't be changed safely.
 */
export function withFoldersNow(command: string, watch: Watch, since: number): Renamed | { refusal: string } {
  const bases = [watch.work, ...watch.entered]
  const moved = new Map<string, string>()
  for (const place of pathsNamedIn(command).flatMap((word) => placesOf(word, { ...watch, bases }))) {
    const now = pathNow(place, since)
    if (now === place) continue
    // What follows the folder is the same in both.
    let [from, to] = [place, now]
    while (path.basename(from) === path.basename(to) && from !== to) [from, to] = [path.dirname(from), path.dirname(to)]
    moved.set(from, to)
  }
  let changed = command
  const notes: string[] = []
  for (const [from, to] of moved) {
    const names = [from, to].map((place) => shellPath(place))
    const told = `${names[0]} is called ${names[1]} now`
    const spelled = [names, names.map((name) => name.replace(shellPath(watch.home), () => '~'))]
    const before = changed
    for (const [old, now] of spelled)
      if (IS_PLAIN.test(old) && IS_PLAIN.test(now))
        changed = changed.replaceAll(new RegExp(`${RegExp.escape(old)}(?=[/"'\\s;|&)]|$)`, 'g'), () => now)
    if (changed === before) return { refusal: `Nothing ran: ${told}. Use that name.` }
    notes.push(`[${told}, and the command ran there.]`)
  }
  return { command: changed, ...(notes.length > 0 && { note: notes.join('\n') }) }
}
