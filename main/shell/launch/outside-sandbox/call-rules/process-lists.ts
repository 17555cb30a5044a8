import { classifyDarwinPs, classifyLinuxPs } from './ps.ts'
import { classifyTasklist } from './tasklist.ts'
import { classifyDarwinTop, classifyLinuxTop } from './top.ts'
import { notAvailable, verdictOf, type Verdict } from './verdict.ts'

export type ProcessLister = 'ps' | 'tasklist' | 'top'

const READERS: Partial<Record<NodeJS.Platform, Partial<Record<ProcessLister, (args: readonly string[]) => string | undefined>>>> = {
  darwin: { ps: classifyDarwinPs, top: classifyDarwinTop },
  linux: { ps: classifyLinuxPs, top: classifyLinuxTop },
  win32: { tasklist: classifyTasklist },
}

/** Whether a call that lists the computer's processes may run outside the sandbox. */
export function classifyProcessList(name: ProcessLister, args: readonly string[], platform: NodeJS.Platform = process.platform): Verdict {
  const refusedPiece = READERS[platform]?.[name]
  return refusedPiece ? verdictOf(name, refusedPiece(args), platform) : notAvailable(name)
}
