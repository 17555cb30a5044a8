import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { firstLacking } from '../../../../shared/text-merge/lacking-lines.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { openTextOf } from '../../../common/files/live/file-writer.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { addLacking, isProse } from './add-lacking.ts'

const MOST_SHOWN = 80

/** Says that somebody else's text couldn't be merged with the person's, which stays, and offers what that lacks. */
export function tellRefused(hostPath: string, other: string): void {
  const words = firstLacking(openTextOf(hostPath) ?? '', other)
  if (words === undefined) return
  const add = () =>
    addLacking(hostPath, other).catch((cause: unknown) =>
      toast.error('Couldn’t add the missing text', { cause, description: reasonOf(cause) || undefined }),
    )
  toast.message('Kept your version', {
    id: `refused:${hostPath}`,
    // The other text may be nowhere else.
    duration: Infinity,
    description: `“${startOfText(words, MOST_SHOWN)}” was written elsewhere at the same time, and isn’t in this text.`,
    action: isProse(hostPath)
      ? { label: 'Add what’s missing', onClick: () => void add() }
      : { label: 'Copy the other', onClick: () => void navigator.clipboard.writeText(other) },
  })
}
