import { createHash } from 'node:crypto'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { filterShellOutput, maskCredentials } from '../../shell/output/filter-shell-output.ts'
import type { AppGuideHandOff } from '../../base/turns/call-context.ts'

/** Identifies one version of an app's guide, so that a changed guide counts as a new one. */
export const guideDigest = (guide: string): string => createHash('sha256').update(guide).digest('base64url')

/**
 * Returns the guides that the model saw in full in a command's output. A guide that was redirected or cut by `head` was not read. One that
 * the call itself shortened still counts: otherwise no request could ever be sent.
 */
export function guidesShown(handOffs: readonly AppGuideHandOff[], output: string): NonNullable<BashOutput['appGuides']> {
  const holds = (text: string) => output.includes(text) || output.includes(maskCredentials(filterShellOutput(text)))
  const shown = handOffs.filter(({ message }) => holds(message.trimEnd()))
  const known = new Map(shown.map(({ app, guide }) => [app, { app, guide: guideDigest(guide) }]))
  return Array.from(known.values())
}
