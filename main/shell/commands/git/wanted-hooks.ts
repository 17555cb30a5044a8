import path from 'node:path'
import { removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { rmSync } from '../../../base/files/own-data.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { entriesNow } from '../../../permissions/places/host-paths.ts'
import { HOOKS } from '../../paths/repositories.ts'
import { smallTextOf } from '../../paths/small-file.ts'
import { readMarkedPrograms } from '../../processes/left/marked-programs.ts'
import { isLauncher } from '../../processes/signals.ts'
import { COPY_OF } from '../../sandbox/bubblewrap/git-copies.ts'

/** Removes the copies of hooks that a command's programs could write, and returns notes about the hooks that they wanted to have. */
export function takeWantedHooks(gitCopies: string | undefined): string[] {
  if (gitCopies === undefined) return []
  removeOldCopies(path.dirname(gitCopies))
  const copies = entriesNow(gitCopies).map(({ name }) => path.join(gitCopies, name))
  if (copies.length === 0) return []
  const notes = copies.flatMap((copy) => {
    const commonDir = smallTextOf(path.join(copy, COPY_OF))
    if (!commonDir) return []
    const wanted = entriesNow(path.join(copy, HOOKS)).flatMap(({ name }) => {
      const text = HOOK_NAME.test(name) ? smallTextOf(path.join(copy, HOOKS, name)) : undefined
      return text === undefined || text === smallTextOf(path.join(commonDir, HOOKS, name)) ? [] : name
    })
    return wanted.length > 0 ? [noteOf(path.dirname(commonDir), wanted)] : []
  })
  unneeded.set(gitCopies, currentCall().changes)
  void removeUnneeded().catch(captureFor('made-repositories'))
  return notes
}

/** Copies of commands that have ended. What such a command left running may still be installing its hooks there. */
const unneeded = new Map<string, { journal: string; call: string } | undefined>()

async function removeUnneeded() {
  const ofEnded = Array.from(unneeded)
  const running = (await readMarkedPrograms()).filter((program) => !isLauncher(program))
  for (const [copies, of] of ofEnded) {
    if (of && running.some(({ call, journal }) => journal === of.journal && call === of.call)) continue
    unneeded.delete(copies)
    // Programs can also have closed a folder in there.
    removeHeld(copies)
  }
}

let isClean = false
/** Removes what an app has left that was killed. */
function removeOldCopies(ofThisRun: string) {
  if (isClean) return
  isClean = true
  const all = path.dirname(ofThisRun)
  for (const { name } of entriesNow(all))
    if (name !== path.basename(ofThisRun)) rmSync(path.join(all, name), { recursive: true, force: true })
}

const HOOK_NAME = /^[a-z\d-]{1,40}$/

const noteOf = (top: string, wanted: readonly string[]) =>
  `[A program wanted to install git hooks in ${top}: ${wanted.join(', ')}. It only wrote to a copy, and git doesn't use them. If the user wants these hooks, they can install them by running the same installer in a terminal.]`
