import { readlinkSync } from 'node:fs'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { isWorthKeeping } from '../changes/places-not-kept.ts'

// Each chat has folders in which only its programs work, such as its own `/tmp`. The person comes there if a link leads there from elsewhere.

/** The real places in these folders to which links lead. */
const entered = new Set<string>()
export const countEntered = (): number => entered.size

/** Whether a link leads to a place, to one around it, or to one inside, from which git looks outwards. */
export const isEntered = (place: string): boolean => Array.from(entered).some((each) => isAtOrIn(each, place) || isAtOrIn(place, each))

const { chatTemp, chatTools } = WORKSPACE_MACHINE_ENTRIES
/** One link on each way into these folders names them. Agents make thousands of others, and following one costs much more than reading it. */
const NAMES_THEM = new RegExp(String.raw`(?:^|[\\/])(?:${chatTemp}|${chatTools})(?:[\\/]|$)`, 'i')

/** Call with each link that an agent may have made. */
export function noteLink(link: string): void {
  if (!NAMES_THEM.test(targetOf(link)) || !hasWorkspaceConfig()) return
  const to = canonicalizeThroughMissing(link)
  if (to === null || isWorthKeeping(to) || Array.from(entered).some((each) => isAtOrIn(each, to))) return
  entered.add(to)
}

function targetOf(link: string): string {
  try {
    return readlinkSync(inBytes(link), 'utf8')
  } catch {
    return '' // It has just gone.
  }
}
