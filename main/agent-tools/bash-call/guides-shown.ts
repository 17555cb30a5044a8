import { createHash } from 'node:crypto'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { filterShellOutput } from '../../shell/output/filter-shell-output.ts'
import type { AppGuideHandOff } from '../../base/turns/call-context.ts'

/** Names one version of an app's guide, so that a changed guide counts as another one. */
export const guideDigest = (guide: string): string => createHash('sha256').update(guide).digest('base64url')

/**
 * The guides that a command's output holds whole. One that went to a file, to nowhere or through `head` was not
 * read. What the call itself leaves out of a long output counts all the same: no request would ever go otherwise.
 */
export function guidesShown(handOffs: readonly AppGuideHandOff[], output: string): NonNullable<BashOutput['appGuides']> {
  const holds = (text: string) => output.includes(text) || output.includes(filterShellOutput(text))
  const shown = handOffs.filter(({ message }) => holds(message.trimEnd()))
  const known = new Map(shown.map(({ app, guide }) => [app, { app, guide: guideDigest(guide) }]))
  return Array.from(known.values())
}
